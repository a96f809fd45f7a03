/** Counts cards for rows of `canvases` as the catalogs do, without trash, groups and the cards of agent work. */
export const countedNodes = `(
  SELECT count(*) FROM vevavi_nodes
  WHERE vevavi_id = canvases.id AND trashed_at IS NULL AND kind NOT IN ('group', 'operation'))`;
