/** Screens that are still to be built. Nothing offers to open them: take a name out when its screen is mounted. */
export const unbuiltScreens: ReadonlySet<'camera-angle' | 'mask'> = new Set(['camera-angle', 'mask']);
