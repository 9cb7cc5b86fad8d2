/*
 * Exercises the runtime and the executors together. `runtimeWith` registers a single hook built
 * from `GUARD` and records the payloads that a prompt hook receives, while each test supplies the
 * declaration and the reply. The HTTP test talks to a real local server, so redirects and status
 * codes take their normal course.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import type { LooseRecord } from "../../shared/values/index.ts";
import { createPublicHookExecutors, createPublicHookRuntime } from "./index.ts";

/**
 * Authority and failure policy are left out, so they follow the mode. A case that sets only `mode:
 * "observe"` thereby also gets an observer's authority and the policy "open".
 */
const GUARD = { id: "guard", event: "tool.before", type: "prompt", mode: "security", canMutate: true };

function runtimeWith(declaration: LooseRecord, reply: () => Promise<unknown> = async () => ({})) {
  const payloads: LooseRecord[] = [];
  const executors = createPublicHookExecutors({
    prompt: (_hook, { payload }) => {
      payloads.push(payload);
      return reply();
    },
  });
  const runtime = createPublicHookRuntime({ executors, emitAudit: () => undefined });
  runtime.register({ ...GUARD, ...declaration });
  return { runtime, payloads };
}

// The policy "open" is refused only because `GUARD` is a security hook. The timeout is one
// millisecond over the limit, and the long argument is one that redaction changes, which
// `configOf` does not accept for a command.
test.each([
  [{ event: "tool.sometime" }, "PUBLIC_HOOK_EVENT_INVALID"],
  [{ failurePolicy: "open" }, "PUBLIC_HOOK_FAILURE_POLICY_INVALID"],
  [{ timeoutMs: 300_001 }, "PUBLIC_HOOK_TIMEOUT_INVALID"],
  [{ config: { command: ["/bin/sh", "-c", "x".repeat(4001)] } }, "PUBLIC_HOOK_FIELD_INVALID"],
])("declaration %# is refused", (declaration, code) => {
  expect(() => runtimeWith(declaration)).toThrow(expect.objectContaining({ code }));
});

/**
 * Denies and adds context in one reply, so the cases can show that the two effects are granted
 * separately.
 */
const denies = async () => ({ allow: false, contextAppend: "more" });
const fails = () => Promise.reject(new Error("broken"));

test.each([
  ["a security hook denies", {}, denies, { allow: false, contextAppend: "more" }],
  ["an observer only adds context", { mode: "observe" }, denies, { allow: true, contextAppend: "more" }],
  [
    "without canMutate a reply does nothing",
    { canMutate: false },
    denies,
    { allow: true, contextAppend: "" },
  ],
  [
    "an observer's failure lets it pass",
    { mode: "observe" },
    fails,
    { allow: true, failures: [{ message: "broken" }] },
  ],
  ["unless it fails closed", { mode: "observe", failurePolicy: "closed" }, fails, { allow: false }],
])("%s", async (_name, declaration, reply, decision) => {
  expect(await runtimeWith(declaration, reply).runtime.run("tool.before", {})).toMatchObject(decision);
});

test("a hook sees no secret, knows when a text was cut, and never runs on its own behalf", async () => {
  const { runtime, payloads } = runtimeWith({});
  // The spaces push the real command far back, where a shortened text no longer shows it. The
  // `truncated` flag is how the hook learns that it has not seen everything.
  await runtime.run("tool.before", { args: { apiKey: "hunter2", command: `${" ".repeat(5000)}rm -rf ~` } });
  expect(payloads).toMatchObject([{ truncated: true }]);
  expect(JSON.stringify(payloads)).not.toContain("hunter2");
  await expect(runtime.run("tool.before", {}, { chain: ["guard"] })).rejects.toMatchObject({
    code: "PUBLIC_HOOK_RECURSION",
  });
});

test("an HTTP hook reaches listed origins only, and whatever is no answer denies", async () => {
  const asked: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    if (url === "/moved") response.writeHead(307, { location: "/elsewhere" });
    if (url === "/down") response.writeHead(503);
    response.end(url === "/page" ? "<html>" : "{}");
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // Must come before `runtimeWith`, because the origins are read when the executors are created.
  vi.stubEnv("TOVIX_PUBLIC_HOOK_HTTP_ORIGINS", `http://127.0.0.1:${port}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.close();
  });
  // The hook inherits the mode "security" from `GUARD`, so it fails closed: a redirect, a 503 or a
  // page that is not JSON each turn into `allow: false`.
  const allows = async (url: string) =>
    (await runtimeWith({ type: "http", config: { url } }).runtime.run("tool.before", {})).allow;
  const paths = ["/fine", "/moved", "/down", "/page"];
  for (const path of paths)
    expect(await allows(`http://127.0.0.1:${port}${path}`), path).toBe(path === "/fine");
  // The same server under another host name is another origin, so the request is refused before it
  // is sent.
  expect(await allows(`http://localhost:${port}/fine`)).toBe(false);
  // Also proves that the redirect was not followed, as "/elsewhere" is missing, and that the
  // localhost request never arrived.
  expect(asked).toEqual(paths);
});
