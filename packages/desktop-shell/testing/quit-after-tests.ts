import { afterAll, expect, vi } from 'vitest';
import type { ShellApplication } from '../shell-application.js';

/** Ends its browsers, or they would still write into folders that are being removed. This process goes on. */
export function quitAfterTests(application: ShellApplication): void {
  afterAll(async () => {
    const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
    application.quit();
    await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0), { timeout: 10_000 });
    exit.mockRestore();
  });
}
