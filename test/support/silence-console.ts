import { onTestFinished, vi } from 'vitest';

/** For the running test, in which things fail on purpose and each would be logged. */
export function silenceConsole(level: 'error' | 'warn'): void {
  const spy = vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => spy.mockRestore());
}
