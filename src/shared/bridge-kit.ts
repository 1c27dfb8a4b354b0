// What a bridge script is given. The desktop runtime runs the script before the page's own scripts,
// with the kit in scope as `bridgeKit`, a name that the page never sees.

export interface BridgeKit {
  /** Makes `members` a frozen global of the page that can be neither replaced nor deleted. */
  publish(name: string, members: object): void;
  /** Arguments and reply are copied: records, lists, texts, numbers, booleans, null, undefined, byte arrays. */
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  tell(channel: string, ...args: unknown[]): void;
  /** Returns the function that ends this one subscription. */
  listen(channel: string, run: (payload: unknown) => void): () => void;
  /** Where a dropped or chosen file lies on disk; the empty text when there is no such place. */
  pathOfFile(file: unknown): Promise<string>;
}
