import type { Refusal, TurnCore } from "../model/index.ts";

/** Null while the message belongs to whoever is signed in now. Else it waits for its owner to come back. */
export function checkOwner(
  { services }: Pick<TurnCore, "services">,
  sessionId: string,
  ownerScope: string | null | undefined,
): (Refusal & { readonly ownerPause: true }) | null {
  const current = services.sessionManager.turns.resolveTurnOwnerScope(sessionId);
  if (current.ok && current.ownerScope === ownerScope) return null;
  return { ok: false, ownerPause: true, error: current.error ?? "OWNER_SCOPE_MISMATCH" };
}
