import { client } from "../base/index.ts";

/** Whether a conversation knows what the user keeps private. Elsewhere they read only its title then, and how it stands. */
export async function knowsPrivate(sessionId: string): Promise<boolean> {
  const answer = await client.knowsPrivate(sessionId);
  return !answer.ok || answer.knowsPrivate;
}
