import { requireParentPort } from './parent-port.js';

// Sends back whatever comes.
const port = requireParentPort();
port.on('message', (message) => port.postMessage(message as object));
