/*
 * Runs dictations against small HTTP servers on the loopback address, and checks which events
 * reach the page and in what order. One `VoiceDictation` serves all tests and pushes into the
 * shared `events`, which `told` shortens to error codes and kinds. As the work goes on in the
 * background, most tests poll `told` until the expected list is there.
 */
import { createServer, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import type { VoiceDictationEvent } from "../../shared/channels/index.ts";
import { listenOnLoopback } from "../../shell/loopback/index.ts";
import { resolveRecognizer, VoiceDictation } from "./index.ts";

vi.mock("../config/index.ts", async (original) => ({
  ...(await original<object>()),
  // Key names are asked for as an array and the relay's address as a single name. So the user has
  // a key of their own here, but no relay.
  resolveSettingsEnvValue: (names: string | string[]) => (Array.isArray(names) ? "own-key" : ""),
}));

let events: VoiceDictationEvent[] = [];
const dictation = new VoiceDictation((event) => events.push(event));
const told = () => events.map((event) => ("code" in event ? event.code : event.kind));

afterEach(() => {
  // Closed before the list is replaced, so that a late "closed" lands in the old list and not in
  // the next test's.
  dictation.close();
  events = [];
  vi.unstubAllEnvs();
});

async function serve(
  answer: (path: string, body: string, response: ServerResponse) => unknown,
): Promise<string> {
  const server = createServer(async (request, response) =>
    answer(request.url ?? "", await text(request), response),
  );
  const { port, close } = await listenOnLoopback(server);
  onTestFinished(close);
  return `http://127.0.0.1:${port}`;
}

it("gives the user's own key to no relay of the service", () => {
  const TOVIX_ASR_RELAY_URL = "https://relay.example/";
  // The service offers an address without a token, and the user has a token without an address.
  // The two must not be joined, which leaves the direct way.
  expect(resolveRecognizer({ TOVIX_ASR_RELAY_URL }, "")).toEqual({ kind: "direct", key: "own-key" });
  expect(resolveRecognizer({ TOVIX_ASR_RELAY_URL, DASHSCOPE_API_KEY: "theirs" }, "")).toEqual({
    kind: "relay",
    url: "https://relay.example",
    token: "theirs",
  });
});

it("dials three times, and tells the end of one dictation from the next", async () => {
  vi.stubEnv("TOVIX_ASR_WS_URL", await serve((_path, _body, response) => response.writeHead(401).end()));
  vi.stubEnv("TOVIX_ASR_CONNECT_BACKOFF_MS", "0");
  // The second start ends the first before its deferred dialling begins, so the first tells only
  // "closed". The second is refused three times: two "reconnecting", then the error.
  const [first, second] = [1, 2].map(() => dictation.start({ kind: "direct", key: "key" }));
  await expect.poll(told).toEqual(["closed", "reconnecting", "reconnecting", "ASR_SOCKET_ERROR", "closed"]);
  expect(events.map(({ dictationId }) => dictationId)).toEqual([first, second, second, second, second]);
  expect(dictation.stop()).toBe(false);
});

it("says so when the service never gets ready", async () => {
  const url = await serve(() => undefined);
  // Only these two are faked, and before `start`, so that its silence timer is one of them.
  // Running the pending timers lets the thirty seconds pass at once.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  dictation.start({ kind: "relay", url, token: "token" });
  vi.runOnlyPendingTimers().useRealTimers();
  expect(told()).toEqual(["ASR_TIMEOUT", "closed"]);
});

it("tells a relay to finish only after the last audio, also when that came before its session", async () => {
  const posts: string[] = [];
  let stream: ServerResponse | undefined;
  const url = await serve(async (path, body, response) => {
    if (path.endsWith("/events")) {
      // The answer is held back and left open, to be written to once the relay is told to finish.
      stream = response;
      return;
    }
    posts.push(`${path} ${body}`);
    response.end('{"sessionId":"s"}');
    if (path.endsWith("/finish"))
      (await vi.waitUntil(() => stream, 20_000)).write(
        ': alive\n\ndata: {"kind":"final","transcript":"好"}\ndata: {"kind":"finished"}\n\n',
      );
  });
  dictation.start({ kind: "relay", url, token: "token" });
  // All three calls come before the session is even asked for. Both chunks must therefore go out
  // in one post, and the stop must wait behind them.
  dictation.feed("AA");
  dictation.feed("BB");
  dictation.stop();
  await expect.poll(told).toEqual(["final", "finished", "closed"]);
  expect(posts).toEqual([
    "/sessions {}",
    '/sessions/s/audio {"chunks":["AA","BB"]}',
    "/sessions/s/finish {}",
  ]);
});

// Each row gets one step further: the session is rejected, then it has no readable id, then the
// event stream ends at once although nobody has stopped.
it.each([
  [503, "{}", "ASR_RELAY_HTTP_503"],
  [200, "<html>", "ASR_RELAY_BAD_SESSION"],
  [200, '{"sessionId":"s"}', "ASR_RELAY_EVENTS_FAILED"],
])("says so when a relay answers everything with %d %s", async (status, body, code) => {
  const url = await serve((_path, _body, response) => response.writeHead(status).end(body));
  dictation.start({ kind: "relay", url, token: "token" });
  await expect.poll(told).toEqual([code, "closed"]);
});
