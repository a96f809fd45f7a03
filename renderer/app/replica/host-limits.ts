// They belong to the bridge, so that the canvas rules can keep to them too; most commands are cut with them here.
export { hostLimits, inChunks } from '../bridge/host-limits.js';
