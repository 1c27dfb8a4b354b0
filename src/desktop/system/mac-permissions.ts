// Whether macOS lets the program record the screen and hear keys in other programs. Only a clear "no" counts:
// a probe that is missing, fails or says something else must not keep anybody out.

import type { SystemActions } from '../desktop.ts';
import type { Tool } from './tool.ts';

const SCREEN = `ObjC.import('CoreGraphics'); ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []]); $.CGPreflightScreenCaptureAccess()`;

const accessibility = (prompt: boolean) =>
  `ObjC.import('ApplicationServices'); ObjC.bindFunction('AXIsProcessTrustedWithOptions', ['bool', ['id']]); $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: ${prompt} }))`;

export type MacPermissions = Pick<SystemActions, 'screenRecording' | 'accessibilityTrusted'>;

export function createMacPermissions(
  platform: NodeJS.Platform,
  tool: Tool,
  osascript = '/usr/bin/osascript',
): MacPermissions {
  const isRefused = (script: string) =>
    platform === 'darwin' && tool(osascript, '-l', 'JavaScript', '-e', script) === 'false';
  return {
    screenRecording: () => (isRefused(SCREEN) ? 'denied' : 'granted'),
    accessibilityTrusted: (ask) => !isRefused(accessibility(ask)),
  };
}
