/*
 * Runs the wake handler against a finished job from the store's bench, with hand-made sessions and
 * turns around it. One helper sets the scene, delivers the wake and returns the answer together
 * with the calls that reached sendUserMessage. The tests check which scenes are refused before a
 * turn is sent, and what a sent turn carries.
 */
import { writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { useDataFolder } from "../config/data-folder-fixture.ts";
import { openJobBench, SCOPE } from "../store/long-tasks/jobs-fixture.ts";
import { createLongTaskWakeHandler, type WakeContext } from "./wake-up.ts";

useDataFolder();
const desk = folderForFile("desk ");
const outputFiles = ["film.mp4", "cast.csv"].map((name) => `${desk}/${name}`);
// Makes cast.csv private in the job's folder, so the text for the model may list film.mp4 alone.
writeFileSync(`${desk}/.ignore`, "# private\ncast.csv\n");

const OWNER = { ok: true, ownerScope: SCOPE.ownerScope };

/**
 * The defaults describe a delivery that goes through, and a test overrides the one condition it
 * wants to break. Each call opens its own bench, so nothing carries over between deliveries.
 */
async function deliver({
  session = { projectId: SCOPE.projectId } as object | null,
  owner = OWNER as object,
  sent = {},
  isStored = true,
  status = "outcome_unknown" as "outcome_unknown" | "succeeded",
}) {
  const { store, finish } = openJobBench();
  const job = finish("film", { status }, { cwd: desk, outputFiles });
  const { wake } = store.wakes.enqueueWakeForJob(job.id);
  const sendUserMessage = vi.fn(async (..._message: unknown[]) => ({ ok: true, ...sent }));
  const context = {
    sessions: {
      findById: () => session,
      // Gives the same answer for the user's request and the assistant's reply. As no turn is open
      // here either, isStored alone decides whether the turn counts as removed.
      hasTurnMessage: () => isStored,
      turns: { resolveTurnOwnerScope: () => owner, firstAttemptOf: String },
    },
    turns: { sendUserMessage, isOpenTurn: () => false, limitsOf: () => ({ permissionMode: "ask" }) },
  } as unknown as WakeContext;
  return {
    answer: wake && (await createLongTaskWakeHandler(context)(wake, job)),
    sent: sendUserMessage.mock.calls,
  };
}

// The rows follow the order of the handler's checks, so each scene passes those before it. The two
// owner rows carry no permanent flag, which leaves their wakes to be tried again.
test.each([
  [{ session: null }, { permanent: true, error: "SESSION_NOT_FOUND" }],
  [{ session: { status: "archived" } }, { permanent: true, error: "SESSION_NOT_FOUND" }],
  [{ session: { projectId: "moved" } }, { permanent: true, error: "PROJECT_SCOPE_CHANGED" }],
  [{ owner: { ok: true, ownerScope: "stranger" } }, { isOwnerAway: true, error: "OWNER_SCOPE_CHANGED" }],
  [{ owner: { ok: false, error: "OWNER_SCOPE_UNAVAILABLE" } }, { error: "OWNER_SCOPE_UNAVAILABLE" }],
  [{ isStored: false }, { permanent: true, error: "TURN_REMOVED" }],
])("no turn is sent with %j", async (scene, refusal) => {
  expect(await deliver(scene)).toEqual({ answer: { ok: false, ...refusal }, sent: [] });
});

test("every delivery is the same turn, under the limits of the one that started the job", async () => {
  const [first, second] = [await deliver({}), await deliver({ sent: { duplicate: true } })];
  expect([first.answer, second.answer]).toMatchObject([{ duplicate: false }, { duplicate: true }]);
  expect(second.sent).toEqual(first.sent);
  // The options are the fourth argument, after the session id, the visible text and an empty list.
  expect(first.sent[0]?.[3]).toMatchObject({
    turnId: expect.stringMatching(/^turn_long_task_[0-9a-f]{32}$/),
    // The model isn't sent to what has become private meanwhile.
    engineText: expect.stringMatching(
      /state: outcome_unknown\..*\n\nExpected outputs:\n- \S* \S*\/film.mp4\nInspect/s,
    ),
    permissionMode: "ask",
    nonInteractive: true,
  });
  // The film of a job that was done before the turn began is its result; one that broke off is none.
  const optionsOf = ({ sent }: typeof first) => sent[0]?.[3];
  expect(optionsOf(first)).toMatchObject({ expectedArtifactPaths: [] });
  const done = await deliver({ status: "succeeded" });
  // Both files are expected here, cast.csv too: the privacy filter shortens only the text for the
  // model, not the artifact paths.
  expect(optionsOf(done)).toMatchObject({ expectedArtifactPaths: outputFiles });
  const refused = await deliver({ sent: { ok: false, error: "TURN_ADMISSION_FAILED" } });
  expect(refused.answer).toEqual({ ok: false, error: "TURN_ADMISSION_FAILED" });
});
