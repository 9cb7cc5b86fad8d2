/* What a push publishes can't be taken back. */

import { setTimeout as pause } from "node:timers/promises";
import { PUSH_HELD, RULED_OUT } from "../../../shared/engine-plugins/index.ts";
import type { LostOnServer } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { distinct, firstNames, shorten } from "../../../shared/values/index.ts";
import { NOTHING_UNSENT } from "../../workspace/index.ts";
import { callBesidePublishing, lossesOnServers, pushesOf, SHELL_TOOLS } from "../policy/index.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { Turn } from "./turn.ts";
import type { PermissionSubject } from "./types.ts";

const LOOK_WAIT_MS = 3000;
/** Most commands take moments, and a server never ends. */
const EARLIER_CALLS_WAIT_MS = 10_000;
const CALLS_KNOWN_MS = 1000;
const STEP_MS = 50;

/**
 * Looks at what a push would send of the user's work, for their card. Answers why the command is refused where it may also commit
 * what is open: only once that is done, anybody can tell what goes along. The model also hears first what the server would lose, and
 * what else in the command would be held in another one. Null for one that publishes nothing.
 */
export function lookAtPush(
  { collaborators, engine, sessionId, turn }: RunningTurn,
  { callId, toolName, input }: PermissionSubject,
  { mark, areOthersHeld }: { readonly mark: string; readonly areOthersHeld: boolean },
): Promise<string | null> | null {
  const { keeper } = collaborators;
  const folder = engine.cwd ?? "";
  if (!keeper || !SHELL_TOOLS.includes(toolName.toLowerCase())) return null;
  const beside = areOthersHeld ? callBesidePublishing(input, folder) : null;
  const [pushes, losses] = [pushesOf(input, folder), lossesOnServers(input, folder)];
  if (pushes.length === 0 && !losses)
    return beside ? Promise.resolve(`${RULED_OUT} ${whatIsUnheld(beside)}`) : null;
  const { turnStartedAt, payload } = turn;
  const commands = { sessionId, turnId: payload.turnId ?? "", turnStartedAt, folder };
  const findUnsent = async () => (pushes.length > 0 ? keeper.findUnsent(commands, pushes) : NOTHING_UNSENT);
  return earlierCallsOf(turn, callId)
    .then(() => withinTime(findUnsent(), LOOK_WAIT_MS, () => NOTHING_UNSENT))
    .then(({ committed: own, open, named, ...found }) => {
      turn.workPushed.set(mark, { ...found, own });
      const taken = pushes.flatMap(({ mayCommit, findCommitted }) =>
        mayCommit ? findCommitted(folder, open) : [],
      );
      const told = named.filter((file) => taken.includes(file)).map((file) => JSON.stringify(file));
      const reasons = [
        ...(taken.length > 0 ? [whatIsOpen(firstNames(told))] : []),
        ...(beside ? [whatIsUnheld(beside)] : []),
      ];
      // All at once: the model would need another try for each.
      const all = losses ? withLosses(reasons, losses, turn.toldLost) : reasons;
      return all.length > 0 ? [taken.length > 0 ? PUSH_HELD : RULED_OUT, ...all].join(" ") : null;
    });
}

/** More the user would not read either. */
const MOST_FILES = 20;
const MOST_LINES = 10;

const setsPassword = (file: string) =>
  `In the lines of ${JSON.stringify(file)}, a mark ⟦…⟧ stands for a password with which somebody could sign in somewhere. (A weak or funny one ` +
  "counts too. False for the labels and messages of a program in any language, types, names in program code, placeholders, examples in a " +
  "manual, and what a test makes up for itself.)";

/**
 * Plain words may be set as passwords too. The card of a push stands while the model reads the lines without them, and is shown again if
 * it finds any.
 */
export async function lookForPasswords(
  { collaborators, sessionId, turn, ingest }: RunningTurn,
  requestId: string,
  mark: string,
): Promise<void> {
  const files = turn.workPushed.get(mark)?.doubtful?.slice(0, MOST_FILES) ?? [];
  if (files.length === 0) return;
  const texts = files.map(({ file, lines }) => [`${file}:`, ...lines.slice(0, MOST_LINES)].join("\n"));
  const statements = files.map(({ file }) => setsPassword(file));
  const question = { texts: { lines: texts.join("\n\n") }, statements };
  const verdicts = await collaborators.askYesOrNo?.(sessionId, question);
  const found = files.flatMap(({ file }, index) => (verdicts?.[index] ? file : []));
  const [pending, work] = [turn.pendingPermissions.get(requestId), turn.workPushed.get(mark)];
  if (!pending || !work || found.length === 0) return;
  const secret = distinct([...work.secret, ...found]);
  turn.workPushed.set(mark, { ...work, secret });
  const news = { publishesSecret: secret, renewedAt: Date.now() };
  const request = { ...pending.request, payload: { ...pending.request.payload, ...news } };
  turn.pendingPermissions.set(requestId, { ...pending, request, facts: { ...pending.facts, ...news } });
  ingest([request]);
}

/** What the servers would lose. */
export const lostByAuthor = (input: PermissionSubject["input"], folder: string): LostOnServer[] =>
  byAuthor(lossesOnServers(input, folder)?.find() ?? []);

/** Many of one's own, made anew, must not hide a single one of somebody else's. */
const byAuthor = (lost: readonly Pick<LostOnServer, "author" | "subject">[]): LostOnServer[] =>
  distinct(lost.map(({ author }) => author)).map((author) => {
    const own = lost.filter((one) => one.author === author);
    return { author, count: own.length, subject: own[0]?.subject ?? "" };
  });

/** The model can bring in what others have pushed before the user has to read a card. It hears of each commit once. */
function withLosses(
  reasons: readonly string[],
  { isOpen, deletesUnseen, find }: NonNullable<ReturnType<typeof lossesOnServers>>,
  told: Set<string>,
): readonly string[] {
  const all = [
    ...reasons,
    ...(isOpen ? [MAY_CHANGE_LOSSES] : []),
    ...(deletesUnseen() ? [DELETES_UNSEEN] : []),
  ];
  const lost = find().filter(({ id }) => !told.has(id));
  if (lost.length === 0) return all;
  for (const { id } of lost) told.add(id);
  const named = byAuthor(lost).map(
    ({ author, count, subject }) => `${count} by ${author} (the latest: ${JSON.stringify(subject)})`,
  );
  return [
    ...all,
    `${isOpen ? "As it stands now, the" : "The"} server would lose commits that what you push doesn't have: ${firstNames(named)}. Bring ` +
      "in what others have made there, as with a rebase or a cherry-pick, and push then. If these are to go, or your own commits have " +
      `all that is in them, ${all.length > 0 ? "push as said before" : "make the same call again"}.`,
  ];
}

const MAY_CHANGE_LOSSES =
  "The call replaces or deletes branches on a server, and what runs before that in the same command may change which commits go with " +
  "them. Push in a call of its own: only then can anybody tell.";

const DELETES_UNSEEN =
  "Delete branches on a server with `git push --force-with-lease SERVER --delete BRANCH`: git then refuses where others have pushed " +
  "there since the last fetch.";

/**
 * Ends with the calls that the model has sent before this one, but for those about which the user is asked. Several of a step run
 * side by side, and an earlier one may make a commit, or take the user's work out of it.
 */
async function earlierCallsOf(turn: Turn, callId: string | undefined): Promise<void> {
  if (!callId) return;
  // The engine may ask before it has told of the step's calls.
  await becomes(() => turn.activeTools.has(callId), CALLS_KNOWN_MS);
  const calls = [...turn.activeTools.keys()];
  const earlier = calls.slice(0, Math.max(0, calls.indexOf(callId)));
  const isOver = () => {
    const asked = [...turn.pendingPermissions.values()].map(({ subject }) => subject.callId);
    return (
      turn.pendingQuestions.size > 0 || earlier.every((id) => !turn.activeTools.has(id) || asked.includes(id))
    );
  };
  await becomes(isOver, EARLIER_CALLS_WAIT_MS);
}

async function becomes(isSo: () => boolean, waitMs: number): Promise<void> {
  for (const until = Date.now() + waitMs; !isSo() && Date.now() < until; ) await pause(STEP_MS);
}

const whatIsOpen = (named: string) =>
  "This is in no commit yet, and may be the user's own work or another conversation's, or hold passwords or keys: " +
  `${named || "files that are closed to you"}. Push in a call of its own, so that they can be told what goes along. Unless they ` +
  "want all of it in the commit, name your own files there, as in `git commit -m TEXT -- FILES`, which leaves theirs as it is.";

/** Of a command that stands in the way. */
const SHOWN_LETTERS = 100;

const whatIsUnheld = (call: string) =>
  `Nothing holds a command that publishes, so ${JSON.stringify(shorten(call, SHOWN_LETTERS))} could change or delete any of the user's ` +
  "files unseen. Push or publish in a call of its own.";
