// A connection to the X server, and whether this session has one that shows all that is on the screen.

/// <reference path="./x11.d.ts" />
import type { Server } from 'x11';
import { calledBack } from '../../shared/called-back.ts';
import type { ScreenAccess } from '../desktop.ts';

/** Under Wayland the X server knows only the old programs' windows, and would give a black picture. */
export function screenAccess(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): ScreenAccess {
  if (env.OSTREL_HEADLESS === '1') return 'none';
  if (platform === 'darwin' || platform === 'win32') return platform;
  return env.DISPLAY && !env.WAYLAND_DISPLAY && env.XDG_SESSION_TYPE !== 'wayland' ? 'x11' : 'none';
}

export async function connectToX11(display: string | undefined): Promise<Server> {
  const { default: x11 } = await import('x11');
  return new Promise((resolve, reject) => {
    calledBack<Server>((done) => x11.createClient({ display, shm: false }, done).on('error', reject)).then(
      resolve,
      reject,
    );
  });
}
