// Building blocks of what the runtime draws. Texts only ever become text nodes.

export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  attributes: Record<string, string> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value);
  made.append(...children);
  return made;
}

export function button(label: string, press: () => void, isMain = false): HTMLButtonElement {
  const made = element('button', { type: 'button', class: isMain ? 'ink' : '' }, label);
  made.addEventListener('click', press);
  return made;
}

/** The shapes are in dialog.css. */
export function icon(name: 'folder' | 'file' | 'up' | 'warning'): HTMLElement {
  return element('i', { class: `icon ${name}` });
}
