/*
 * Speaks into the prompt through a browser with a fake microphone, while a local WebSocket server
 * plays the recognition service. The test decides when recognized words arrive, and checks where
 * they land among typed ones, what is sent, and what the page says when the service or the
 * microphone fails. One application serves four dictations in a row, so the text in the input and
 * the counts in heard carry over from each step to the next.
 */
import { once } from "node:events";
import { existsSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { findBrowser } from "../../src/shell/browser/find-browser.ts";
import { makeFolders, removeFolders, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";

const TRANSCRIPTION = "conversation.item.input_audio_transcription";

/** A recognition service that notes what it gets, and says what the test tells it to. */
async function startRecognizer() {
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  // All connections share this record: the key is that of the newest one, while audio and finishes
  // add up.
  const heard = { key: "", audio: [] as Buffer[], finishes: 0 };
  // Each new connection takes this place, so the test speaks to the dictation that began last;
  // before the first one, saying and dropping do nothing.
  let latest: WebSocket | undefined;
  server.on("connection", (socket, request) => {
    latest = socket;
    heard.key = request.headers.authorization ?? "";
    // A frame that is neither an update nor a finish is taken for audio in base64.
    socket.on("message", (frame) => {
      const { type, audio } = JSON.parse(String(frame));
      if (type === "session.update") socket.send('{"type":"session.updated"}');
      else if (type === "session.finish") heard.finishes += 1;
      else heard.audio.push(Buffer.from(audio, "base64"));
    });
  });
  await once(server, "listening");
  onTestFinished(() => server.close());
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url,
    heard,
    say: (event: object) => latest?.send(JSON.stringify(event)),
    drop: () => latest?.terminate(),
  };
}

test("what is spoken stands behind what is typed, is sent as shown, and counts in the usage", async () => {
  const [gateway, recognizer, folders] = [await startGateway(), await startRecognizer(), makeFolders()];
  // A small script stands in for the browser: it adds the flag for the fake microphone and hands
  // on the arguments it was given. With exec the browser takes over the script's process, so
  // signals reach it directly.
  const browser = path.join(folders.root, "browser-with-microphone");
  writeFileSync(
    browser,
    `#!/bin/sh\nexec "${findBrowser({ ...process, exists: existsSync })}" --use-fake-device-for-media-stream "$@"\n`,
    {
      mode: 0o755,
    },
  );
  const env = {
    TOVIX_SHELL_BROWSER: browser,
    TOVIX_ASR_WS_URL: recognizer.url,
    DASHSCOPE_API_KEY: "speech-key",
  };
  const app = await startApplication({ gatewayUrl: gateway.url, folders, env });
  onTestFinished(async () => {
    await Promise.all([app.stop(), gateway.stop()]);
    removeFolders(folders);
  });
  const [input, button] = [app.page.locator("#promptInput"), app.page.locator("#voiceDictationBtn")];
  const written = () => input.inputValue();
  // Waiting for the listening state keeps a step from going on before the dictation has begun.
  const dictate = async () => {
    await button.click();
    await app.page.locator("#voiceDictationBtn.is-listening").waitFor();
  };

  await input.fill("Note: ");
  await dictate();
  // Silence is all zeros, so one other byte shows that sound came through.
  await expect.poll(() => recognizer.heard.audio.some((frame) => frame.some(Boolean))).toBe(true);
  expect([recognizer.heard.key, recognizer.heard.audio[0]?.length]).toEqual(["Bearer speech-key", 3_200]);
  // The two parts are shown as one, "buy" and " milk", behind the typed "Note: ".
  recognizer.say({ type: `${TRANSCRIPTION}.text`, text: "buy", stash: " milk" });
  await expect.poll(written).toBe("Note: buy milk");
  // The mark is typed behind words that may still change. When the full transcript comes, only its
  // new part is added, behind the mark: "buy milk" stays, "!" follows, then " 和面包".
  await input.press("End");
  await input.press("!");
  await input.press("Escape");
  // Escape asks the service to finish, but words that arrive before its last event still count.
  await expect.poll(() => recognizer.heard.finishes).toBe(1);
  recognizer.say({ type: `${TRANSCRIPTION}.completed`, transcript: "buy milk 和面包" });
  recognizer.say({ type: "session.finished" });
  await expect.poll(() => button.getAttribute("aria-pressed")).toBe("false");
  expect(await written()).toBe("Note: buy milk! 和面包");

  await dictate();
  await input.press("Enter");
  // The message has already gone out, so these words must not turn up in the emptied input; the
  // check for an empty one comes below.
  recognizer.say({ type: `${TRANSCRIPTION}.completed`, transcript: "too late" });
  expect((await gateway.nextTurn(60_000)).userText).toContain("Note: buy milk! 和面包");
  await dictate();
  recognizer.drop();
  await app.page.getByText("Speech recognition failed").first().waitFor();
  expect(await written()).toBe("");

  // The fake device cannot be unplugged, so the browser's word for that is given by hand.
  await app.page.evaluate(`{
    const devices = navigator.mediaDevices, open = devices.getUserMedia.bind(devices);
    devices.getUserMedia = async (wish) => (window.heard = await open(wish));
  }`);
  await dictate();
  await app.page.evaluate(`heard.getTracks()[0].dispatchEvent(new Event("ended"))`);
  await app.page.getByText("The microphone is gone").first().waitFor();

  // Four dictations led to one sent message, and only that one is counted.
  await expect
    .poll(() => app.client("getUsageSummary"))
    .toMatchObject({ source: "local", summary: { today: { messageCount: 1, outputTokens: 2 } } });
});
