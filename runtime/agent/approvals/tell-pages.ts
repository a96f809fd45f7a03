/** A page that could not be told asks again. The agent works on, and what it has done or was answered stays so. */
export function tellPages(tell: () => void): void {
  try {
    tell();
  } catch (error) {
    console.warn('[Agent Runtime] Pages could not be told what the agent does', error);
  }
}
