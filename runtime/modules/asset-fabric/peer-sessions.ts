/** The conversations that share the canvas of @sessionId, itself included: artifacts belong to all of them. */
export const peerSessions = `
  SELECT peer.id FROM sessions AS own JOIN sessions AS peer ON peer.vevavi_id = own.vevavi_id
  WHERE own.id = @sessionId`;
