/** Opens the system's file chooser. It makes a new input each time, so that the same file can be chosen twice. */
export function chooseFiles(how: { accept: string; multiple?: boolean }, onChosen: (files: File[]) => void): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', ...how });
  input.onchange = () => input.files?.length && onChosen([...input.files]);
  input.click();
}
