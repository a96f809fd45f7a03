/** The Ambrel online services on this machine, for tests and for people who try the application without an account. */
export * from './control-client.js';
export * from './local-services.js';
export * from './media-network.js';
export * from './service-script.js';
