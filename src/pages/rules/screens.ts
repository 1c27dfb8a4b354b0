// Which screen and which overlay the main window shows.

export type Screen = 'library' | 'sop' | 'process';
export type Overlay = 'settings' | 'feedback' | 'export';
export type WorkspaceView = 'ai-process' | 'editor' | 'text' | 'capture-feed' | 'empty';

interface Workspace {
  aiProcess: object | null;
  activeDoc: object | null;
  captureMode?: 'screenshot' | 'file';
  sessionActive?: boolean;
}

/**
 * The order is the priority: a process hides an open document, and a document hides any capture.
 * File capture shows the text view whether or not a session is active.
 */
export function workspaceView({ aiProcess, activeDoc, captureMode, sessionActive }: Workspace): WorkspaceView {
  if (aiProcess) return 'ai-process';
  if (activeDoc) return 'editor';
  if (captureMode === 'file') return 'text';
  return sessionActive ? 'capture-feed' : 'empty';
}

/**
 * At most one overlay is open, so choosing another name replaces the current one.
 */
export function toggleOverlay(current: Overlay | null, name: Overlay): Overlay | null {
  return current === name ? null : name;
}

/**
 * Closes only the overlay that is named: closing "settings" while "export" shows leaves "export"
 * open.
 */
export function closeOverlay(current: Overlay | null, name: Overlay): Overlay | null {
  return current === name ? null : current;
}
