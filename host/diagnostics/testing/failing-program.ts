// Run by a test: prints, rejects and fails as a host could, once the test says so.
import { createDesktopShell } from '../../../packages/desktop-shell/index.js';
import { createDesktopProcessDiagnostics } from '../desktop-process-diagnostics.js';

const [logsRoot = ''] = process.argv.slice(2);
const { application } = createDesktopShell({
  packaged: false,
  version: '0.1.24',
  applicationRoot: logsRoot,
  resourcesRoot: logsRoot,
  headless: true,
});
createDesktopProcessDiagnostics(application, {
  logsRoot,
  applicationSessionId: 'session-1',
  market: 'cn',
  productName: 'Ambrel Vevavi',
});

process.once('message', async () => {
  console.info('first', 'password=hunter2');
  console.error(new Error('second'));
  // The broken pipe shows a moment after the first line was printed to it.
  await new Promise((resolve) => setTimeout(resolve, 50));
  console.warn('third');
  process.emitWarning('careful');
  void Promise.reject(new Error('nobody waits'));
  setTimeout(() => {
    throw new Error('the end');
  }, 20);
});
process.send?.('ready');
