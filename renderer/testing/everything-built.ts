import { unbuilt } from '../vevavi/rules/unbuilt.js';

// Imported by tests of what is only offered once all parts are there.
(unbuilt as Set<string>).clear();
