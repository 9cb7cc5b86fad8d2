/** A conversation, with the owner that the session manager derives for it. */
export interface SessionAuthority {
  readonly sessionId: string;
  readonly ownerScope: string;
}

export const OF_SESSION = "owner_scope = ? AND session_id = ?";
export const sessionValues = (at: SessionAuthority) => [at.ownerScope, at.sessionId];
