export interface ListPlacement {
  left: number;
  width: number;
  maxHeight: number;
  /** One of the two, both from that edge of the window. */
  top?: number;
  bottom?: number;
}

const margin = 8;
const gap = 6;
const tallest = 240;

/** Where a list opens at its button: downward when it fits or when there is more room. */
export function listPlacement(
  button: { left: number; top: number; bottom: number },
  wantedWidth: number,
  page: { width: number; height: number },
): ListPlacement {
  const width = Math.min(wantedWidth, page.width - 2 * margin);
  const left = Math.max(margin, Math.min(button.left, page.width - width - margin));
  const above = Math.max(0, button.top - margin - gap);
  const below = Math.max(0, page.height - button.bottom - margin - gap);
  if (below >= tallest || below > above) {
    return { left, width, top: button.bottom + gap, maxHeight: Math.min(tallest, below) };
  }
  return {
    left,
    width,
    bottom: Math.max(margin, page.height - button.top + gap),
    maxHeight: Math.min(tallest, above),
  };
}
