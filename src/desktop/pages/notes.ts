// What the runtime and its own script in a page (in-page/keeper.ts) say to each other.

/** A row of a drawn menu; null is a line between groups. */
export type DrawnEntry = { id: string; label: string; keys?: string } | null;
export interface DrawnMenu {
  label: string;
  entries: DrawnEntry[];
}

export type PageNote =
  | { kind: 'newWindow' | 'navigate'; url: string }
  | { kind: 'title'; title: string }
  | { kind: 'focus'; focused: boolean }
  | { kind: 'picked'; id: string }
  | { kind: 'menuBarWanted' | 'shapeChanged' | 'veilTouched' }
  | { kind: 'textMenuWanted'; x: number; y: number; editable: boolean; copyable: boolean };

export type RuntimeNote =
  | { kind: 'menuBar'; menus: DrawnMenu[]; styles: string }
  | { kind: 'textMenu'; x: number; y: number; entries: DrawnEntry[]; disabled: string[]; styles: string }
  | { kind: 'veil'; on: boolean; styles: string };

export interface KeeperSettings {
  binding: string;
  /** The page is in a window that a person can reach. */
  onStage: boolean;
  devTools: boolean;
}
