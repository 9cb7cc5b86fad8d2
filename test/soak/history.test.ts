/*
 * Takes a running application through randomly ordered actions and, after each one, checks that
 * its records agree with what the walk expects. The actions share one `walk` and keep its
 * `exchanges` up to date for `compare`. A long conversation is left only after that comparison,
 * because the move empties `exchanges`. The seed is printed first and the names of the actions
 * last, so a failed run can be traced and its choices drawn again.
 */
import { onTestFailed, test } from "vitest";
import { lacksKeyStore } from "../bench/key-store.ts";
import { compare } from "./walk/compare.ts";
import { END_ACTIONS } from "./walk/ends.ts";
import { sendAndAnswer } from "./walk/exchanges.ts";
import { archive, rewind } from "./walk/history-changes.ts";
import { MESSAGE_ACTIONS } from "./walk/messages.ts";
import { phoneDuringCompaction } from "./walk/pairs/phone-during-compaction.ts";
import { scheduleDuringRestore } from "./walk/pairs/schedule-during-restore.ts";
import { signOutWithWork } from "./walk/pairs/sign-out-with-work.ts";
import { skillDuringTurn } from "./walk/pairs/skill-during-turn.ts";
import { updateWithJob } from "./walk/pairs/update-with-job.ts";
import { type Action, endWalk, leaveLongConversation, reload, startWalk } from "./walk/walk.ts";

const PAIRS = {
  ...{ scheduleDuringRestore, skillDuringTurn, updateWithJob },
  ...(!lacksKeyStore() && { phoneDuringCompaction, signOutWithWork }),
};

/** Drawn like cards, so that the shortest walk meets every action. */
const DECK: readonly [string, Action][] = [
  ...Object.entries({ ...MESSAGE_ACTIONS, ...END_ACTIONS, ...PAIRS, reload, archive, rewind }),
  ["rewind", rewind],
];
/**
 * Rounds are counted in fours: the default 3 gives one pass through the deck, 5 gives two.
 */
const STEPS = DECK.length * Math.ceil(Number(process.env.TOVIX_SOAK_ROUNDS ?? 3) / 4);

test(`store, channel, page and model hold what happened, over ${STEPS} random steps`, async () => {
  const seed = Number(process.env.TOVIX_SOAK_SEED ?? Date.now() % 100_000);
  console.log(`TOVIX_SOAK_SEED=${seed}`);
  const walk = await startWalk(seed);
  onTestFailed(() => console.error(walk.app.output().slice(-4000)));
  const taken: string[] = [];
  try {
    const deck: [string, Action][] = [];
    while (taken.length < STEPS) {
      if (deck.length === 0) deck.push(...DECK);
      // One card is taken out at random, and the deck is refilled only when empty.
      for (const [name, act] of deck.splice(Math.floor(walk.random() * deck.length), 1)) {
        taken.push(name);
        await act(walk);
        await compare(walk);
        await leaveLongConversation(walk);
      }
    }
    await sendAndAnswer(walk);
  } finally {
    console.log(taken.join(" "));
    await endWalk(walk);
  }
});
