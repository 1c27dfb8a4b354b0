// Which screen and which overlay the main window shows, and when the reader has to make way.

import type { NavEntry } from './nav-stack.ts';

export type Screen = 'library' | 'sop' | 'process';
export type Overlay = 'settings' | 'feedback' | 'export';
export type WorkspaceView = 'ai-process' | 'editor' | 'text' | 'capture-feed' | 'empty';

interface Workspace {
  aiProcess: object | null;
  activeDoc: object | null;
  captureMode?: 'screenshot' | 'file';
  sessionActive?: boolean;
}

export function workspaceView({ aiProcess, activeDoc, captureMode, sessionActive }: Workspace): WorkspaceView {
  if (aiProcess) return 'ai-process';
  if (activeDoc) return 'editor';
  if (captureMode === 'file') return 'text';
  return sessionActive ? 'capture-feed' : 'empty';
}

export function toggleOverlay(current: Overlay | null, name: Overlay): Overlay | null {
  return current === name ? null : name;
}

export function closeOverlay(current: Overlay | null, name: Overlay): Overlay | null {
  return current === name ? null : current;
}

interface ReaderSetting {
  screen: Screen;
  /** How many entries the reader's stack has. */
  entries: number;
  aiProcess?: boolean;
  hasActiveDoc?: boolean;
  current?: NavEntry | null;
  activeId?: string | null;
}

export function shouldCloseReader({ screen, entries, aiProcess, hasActiveDoc, current, activeId }: ReaderSetting) {
  if (screen === 'library' || entries === 0) return false;
  if (screen === 'process') return true;
  const isLoadingIntoEditor = current?.mode === 'edit' && current.id === activeId;
  return !(aiProcess || hasActiveDoc || isLoadingIntoEditor);
}
