/*
 * Puts the running application through trouble with its engine process: frozen, killed, given a
 * damaged database, or holding messages dated ahead of the clock. The tests share one Scene, which
 * opens a new conversation before each of them, so the application and the engine's folder carry
 * over from test to test. Where a reply is scripted, that happens before the message that is to
 * receive it. Results are read from the page, the engine's pid and database, and the latest
 * request at the gateway.
 */
import { spawnSync } from "node:child_process";
import { rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { beginConversation } from "../page/desk.ts";
import { Scene } from "./scene.ts";

const scene = new Scene();

test("an engine that froze between turns is replaced, and a new conversation's first message is answered", async () => {
  await scene.ask("Hello", "Done.");
  const frozen = scene.enginePid();
  // SIGSTOP leaves the process alive but silent, so no exit is reported and only the missing
  // response can give it away.
  process.kill(frozen, "SIGSTOP");
  await beginConversation(scene.app.page, "Second");
  scene.gateway.reply("Awake again.");
  await scene.ask("Anybody there?", "Awake again.", 90_000);
  expect(scene.enginePid()).not.toBe(frozen);
  expect(scene.gateway.turns()).toHaveLength(2);
});

test("a damaged database of the engine is set aside, the user is told, and the model gets the history", async () => {
  const file = path.join(scene.engineFolder, "opencode.db");
  await scene.ask("Hello", "Done.");
  await scene.restart(() => {
    // The write-ahead log goes too, since SQLite could restore good pages from it. The callback
    // runs between stop and start, when the application is not using the file.
    rmSync(`${file}-wal`, { force: true });
    writeFileSync(file, "stray bytes ".repeat(1000));
  });
  scene.gateway.reply("Here again.");
  await scene.ask("Anybody there?", "Here again.", 90_000);
  await scene.app.page.getByText("The assistant's own copy of the conversations was damaged").waitFor();
  expect(scene.known()).toContain("Hello");
});

test("a message is answered when the clock was set back to before the last answer", async () => {
  await scene.ask("Hello", "Done.");
  // An answer written at 12:00 now reads 13:00, so the question that follows at 12:01 looks older
  // than it.
  scene.setEngineMessagesAhead();
  scene.gateway.reply("Here again.");
  await scene.ask("Anybody there?", "Here again.");
  expect(scene.known()).toContain("Hello");
  expect(scene.gateway.turns()).toHaveLength(2);
});

test("a command ends with its engine", async () => {
  // By its words: a confined command does not know the number that it has outside. Another run has other words.
  const wait = `sleep 604.${process.pid}`;
  // With -f and -x the whole command line must match, so the shell that runs "sleep ...; echo
  // late" does not count, but the sleep itself does.
  const isAtWork = () => spawnSync("pgrep", ["-fx", wait]).status === 0;
  scene.gateway.reply([{ tool: "bash", input: { command: `${wait}; echo late`, description: "Waits" } }]);
  await scene.app.say("Wait a while");
  // Without this wait, the later poll for false could pass because the command had not begun.
  await expect.poll(isAtWork).toBe(true);

  process.kill(scene.enginePid(), "SIGKILL");
  await scene.text("The assistant stopped unexpectedly").waitFor();
  await expect.poll(isAtWork).toBe(false);
  await scene.ask("What happened?", "Done.");
  expect(scene.known()).toContain("Wait a while");
});

test("a deleted conversation leaves the engine's database: with its earlier sessions, and also when no engine runs", async () => {
  const words = ["kept-word", "earlier-word", "later-word", "helper-word", "offline-word"];
  const left = () => expect.poll(() => scene.keptByEngine(...words));
  await scene.ask("kept-word", "Done.");
  await beginConversation(scene.app.page, "Second");
  await scene.ask("earlier-word", "Done.");
  // The emptied identity leads to a new engine session, so "earlier-word" and "later-word" lie in
  // different sessions of one conversation.
  await scene.restart(() =>
    writeFileSync(path.join(scene.app.folders.userData, "engine-identity.json"), "{}"),
  );
  scene.gateway.reply(
    [{ tool: "task", input: { description: "Look", prompt: "helper-word", subagent_type: "general" } }],
    "Looked.",
    "All done.",
  );
  await scene.ask("later-word", "All done.");
  const second = await scene.app.activeSessionId();
  await beginConversation(scene.app.page, "Third");
  await scene.ask("offline-word", "Done.");
  // Shows that the five words can be found before anything is deleted; otherwise a shorter list
  // later would prove nothing.
  await left().toEqual(words);

  expect(await scene.app.client("deleteSession", second)).toMatchObject({ ok: true });
  await left().toEqual(["kept-word", "offline-word"]);

  const third = await scene.app.activeSessionId();
  process.kill(scene.enginePid(), "SIGKILL");
  expect(await scene.app.client("deleteSession", third)).toMatchObject({ ok: true });
  await scene.restart();
  await left().toEqual(["kept-word"]);
});
