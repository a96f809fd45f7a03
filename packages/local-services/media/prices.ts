/** The price of one result. */
export const pointsPerResult = { image: 10, video: 50 };
