// Draws the file and folder chooser. The path field is the truth: clicks fill it, and Enter confirms it.

import { errorMessage } from '../../shared/errors.ts';
import type { ChooserWish, DialogBridge, Listing, Verdict } from '../dialogs/shapes.ts';
import { button, element, icon } from './element.ts';

export function drawChooser(wish: ChooserWish, bridge: DialogBridge): void {
  let listing: Listing | null = null;
  /** The file whose replacing the user has been asked about. */
  let replacing: string | null = null;
  let visits = 0;

  const places = element('nav', { 'aria-label': 'Places' });
  const entries = element('div', { class: 'entries', role: 'listbox', 'aria-label': 'Folder contents' });
  const where = element('strong');
  const pathField = element('input', { 'aria-label': 'Path', spellcheck: 'false' });
  const nameField = element('input', {
    'aria-label': 'Name of the new folder',
    placeholder: 'Folder name',
    hidden: '',
  });
  const kinds = element('select', { 'aria-label': 'Kind of file' }, ...wish.kinds.map(({ name }) => new Option(name)));
  const problem = element('p', { class: 'problem', role: 'alert' });
  const up = button('', () => listing?.parent && visit(listing.parent));
  const confirm = button(wish.button, () => judge(), true);
  const newFolder = button('New folder', () => askForName(true));

  function say(sentence: string, about: string | null = null): void {
    problem.textContent = sentence;
    replacing = about;
    confirm.textContent = about ? 'Replace' : wish.button;
  }

  function setPath(path: string): void {
    pathField.value = path;
    say('');
    if (wish.kind !== 'save') return;
    // What is typed next takes the place of the name, and leaves the folder and the ending.
    const start = path.search(/[^/\\]*$/);
    const dot = path.lastIndexOf('.');
    pathField.setSelectionRange(start, dot > start ? dot : path.length);
  }

  function askForName(on: boolean): void {
    nameField.hidden = !on;
    newFolder.hidden = on || !wish.mayCreate;
    nameField.value = '';
    (on ? nameField : pathField).focus();
  }

  async function visit(folder: string | null, fileName = pathField.value): Promise<void> {
    const turn = ++visits;
    const before = pathField.value;
    try {
      const next = await bridge.list(folder, kinds.selectedIndex, fileName);
      if (turn !== visits) return;
      const hadFocus = entries.contains(document.activeElement);
      show(next);
      // Somebody who typed while the folder was read keeps their words.
      if (pathField.value === before) setPath(next.suggestion);
      if (hadFocus) (entries.querySelector('button') ?? pathField).focus();
    } catch (error) {
      say(errorMessage(error));
    }
  }

  function show(next: Listing): void {
    listing = next;
    where.textContent = next.folder;
    up.disabled = next.parent === null;
    places.replaceChildren(
      ...next.places.map(({ name, path }) => {
        const place = button(name, () => visit(path));
        place.ariaCurrent = String(path === next.folder);
        return place;
      }),
    );
    entries.replaceChildren(...next.entries.map(drawEntry));
    entries.scrollTop = 0;
  }

  function drawEntry({ name, path, isFolder }: Listing['entries'][number], index: number): HTMLElement {
    const attributes = { type: 'button', role: 'option', tabindex: index === 0 ? '0' : '-1' };
    const row = element('button', attributes, icon(isFolder ? 'folder' : 'file'), element('span', {}, name));
    const select = () => {
      entries.querySelector('[aria-selected]')?.removeAttribute('aria-selected');
      row.ariaSelected = 'true';
      if (!isFolder || wish.kind !== 'save') setPath(path);
    };
    const open = () => {
      if (isFolder) return visit(path);
      if (pathField.value !== path) setPath(path);
      return judge();
    };
    row.addEventListener('click', select);
    row.addEventListener('dblclick', open);
    row.addEventListener('keydown', (key) => {
      const next = { ArrowDown: row.nextElementSibling, ArrowUp: row.previousElementSibling }[key.key];
      if (key.key === 'Enter') void open();
      else if (next instanceof HTMLElement) for (const step of ['focus', 'click'] as const) next[step]();
      else return;
      key.preventDefault();
    });
    return row;
  }

  async function judge(): Promise<void> {
    if (replacing) return bridge.answer(replacing);
    follow(await bridge.judge(listing?.folder ?? '', pathField.value, kinds.selectedIndex), '');
  }

  function follow(verdict: Verdict, fileName?: string): void {
    if ('chosen' in verdict) bridge.answer(verdict.chosen);
    else if ('problem' in verdict) say(verdict.problem);
    else if ('replaces' in verdict) say(`“${verdict.replaces}” is there already. Replace it?`, verdict.replaces);
    else {
      askForName(false);
      void visit(verdict.enter, fileName);
    }
  }

  pathField.addEventListener('input', () => say(''));
  // A key that is held down must not answer the question about replacing too.
  pathField.addEventListener('keydown', (key) => key.key === 'Enter' && !key.repeat && judge());
  nameField.addEventListener('keydown', async (key) => {
    if (key.key === 'Enter' && listing) follow(await bridge.makeFolder(listing.folder, nameField.value));
    if (key.key !== 'Escape') return;
    key.preventDefault();
    askForName(false);
  });
  kinds.addEventListener('change', () => visit(listing?.folder ?? null));
  kinds.hidden = wish.kinds.length === 0;
  up.ariaLabel = up.title = 'Up one folder';
  up.append(icon('up'));

  document.body.append(
    element(
      'main',
      { class: 'chooser' },
      element('header', {}, element('h1', {}, wish.title), element('p', {}, wish.message ?? '')),
      element('div', { class: 'bar' }, up, where, nameField, newFolder),
      element('div', { class: 'browse' }, places, entries),
      element('div', { class: 'bar' }, pathField, kinds),
      problem,
      element(
        'footer',
        {},
        button('Cancel', () => bridge.answer(null)),
        confirm,
      ),
    ),
  );
  askForName(false);
  void visit(null);
}
