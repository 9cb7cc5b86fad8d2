/*
 * Lets a scheduled task come due while a saved version of the project is being restored, and
 * checks what its turn finds in the files. Git is held so that the restore stays open until the
 * run has been seen queued, with no request to the model yet. After the release the run must end
 * as its turn does.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, vi } from "vitest";
import { answer, begin, REFUSED, untilWaiting } from "../exchanges.ts";
import { SLOW, type Walk } from "../walk.ts";

/** The run waits for the restore, finds the restored files, and ends as its turn does. */
export async function scheduleDuringRestore(walk: Walk): Promise<void> {
  const { app, git, gateway, sessionId, projectId } = walk;
  const notes = path.join(walk.workspace, "notes.md");
  const saved = `Draft ${walk.random()}`;
  writeFileSync(notes, saved);
  // It is refused while the last turn's files are being saved.
  const versionId = await vi.waitUntil(async () => {
    const save = await app.client("saveProjectVersion", projectId);
    return save.ok && save.version.id;
  }, SLOW);
  // Differs from the saved draft, so the text read at the model's request tells whether the
  // restore came first.
  writeFileSync(notes, "Spoilt");

  git.hold();
  const restored = app.client("restoreProjectVersion", projectId, versionId);
  const exchange = begin(walk);
  const found: string[] = [];
  // Reads the file at the moment of the model's request, on both the answered and the refused
  // path.
  const look = () => void found.push(readFileSync(notes, "utf8"));
  const fails = walk.random() < 0.25;
  const answered = fails ? null : answer(walk, exchange, look);
  if (fails) {
    exchange.end = "failed";
    gateway.reply(() => {
      look();
      return REFUSED;
    });
  }
  const schedule = { type: "once", at: new Date().toISOString() } as const;
  const created = await app.client("createScheduledTask", {
    sessionId,
    projectId,
    title: "Notes",
    prompt: exchange.ask,
    schedule,
  });
  const lastRun = async () => {
    const listed = await app.client("listScheduledTasks", { sessionId });
    return listed.ok && listed.tasks.find(({ id }) => created.ok && id === created.task.id)?.lastRun;
  };
  await vi.waitUntil(lastRun, SLOW);
  await untilWaiting(walk, 1);
  expect([await lastRun(), found]).toMatchObject([{ status: "queued" }, []]);

  git.release();
  expect(await restored).toMatchObject({ ok: true });
  await answered?.();
  await expect.poll(lastRun, SLOW).toMatchObject({ status: fails ? "failed" : "succeeded" });
  // A single entry also shows that the scripted reply was used once.
  expect(found).toEqual([saved]);
}
