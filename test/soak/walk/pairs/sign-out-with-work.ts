import { compare } from "../compare.ts";
import { answer, begin, hold, send, sendAndAnswer } from "../exchanges.ts";
import { signIn, signOut, type Walk } from "../walk.ts";

/** The running turn is answered. The waiting message leaves with its account, unseen and unrun, and comes back with it. */
export async function signOutWithWork(walk: Walk): Promise<void> {
  const { complete } = await hold(walk);
  const waiting = begin(walk);
  await send(walk, waiting.ask);
  const row = walk.app.page.getByText(waiting.ask, { exact: true });
  await row.waitFor();

  await signOut(walk);
  walk.exchanges.pop();
  await row.waitFor({ state: "hidden" });
  complete();
  await compare(walk);
  // Seldom, since each change of the account starts the engine anew.
  if (walk.random() < 0.25) await sendAndAnswer(walk);

  walk.exchanges.push(waiting);
  const answered = answer(walk, waiting);
  await signIn(walk);
  await answered();
}
