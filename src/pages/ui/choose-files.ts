/** Opens the system's file chooser. It makes a new input each time, so that the same file can be chosen twice. */
export function chooseFiles(how: { accept: string; multiple?: boolean }, onChosen: (files: File[]) => void): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true, ...how });
  // In the document, because the browser may clear away a loose input while somebody still chooses.
  document.body.append(input);
  input.oncancel = () => input.remove();
  input.onchange = () => {
    input.remove();
    if (input.files?.length) onChosen([...input.files]);
  };
  input.click();
}
