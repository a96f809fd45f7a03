import { BrowserAutomationSession } from './browser-automation.js';

/** For tests: a process that is killed while its browser runs. */
const [profileRoot = ''] = process.argv.slice(2);

await new BrowserAutomationSession({ profileRoot }).run({ action: 'inspect' });
console.log('running');
