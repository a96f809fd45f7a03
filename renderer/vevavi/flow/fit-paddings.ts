/** Round everything that is shown at once: the tool bars above and below lie over none of it. */
export const vevaviPadding = { x: '5%', top: '72px', bottom: '72px' } as const;

/** Round a few cards that the view goes to. */
export const cardPadding = '17%' as const;
