/*
 * Sends real HTTP requests to one server on the loopback address and compares the status codes.
 * The server is started before the tests are declared, since their table needs its secret, and
 * closed after the last. A request that passes the checks gets its own body back as JSON.
 */
import { request } from "node:http";
import { afterAll, expect, it } from "vitest";
import { sendJson, startLoopbackServer } from "./loopback-server.ts";

const server = await startLoopbackServer({
  name: "test",
  maxBodyBytes: 100,
  answer({ url, body }, response) {
    if (url.pathname === "/fails") throw new Error("on purpose");
    sendJson(response, body);
  },
});
afterAll(() => server.close());

const authorization = `Bearer ${server.secret}`;

// The body of 100 letters has 102 bytes with its quotes, just over the limit of 100.
it.each([
  ["the holder of the secret", "/", { authorization }, "[1]", 200],
  ["no secret", "/", {}, "[1]", 403],
  ["another secret", "/", { authorization: `${authorization.slice(0, -1)}!` }, "[1]", 403],
  ["a web page", "/", { authorization, origin: "null" }, "[1]", 403],
  ["another name for this address", "/", { authorization, host: "localhost" }, "[1]", 403],
  ["too much", "/", { authorization, "transfer-encoding": "chunked" }, `"${"x".repeat(100)}"`, 413],
  ["no JSON", "/", { authorization }, "{", 400],
  ["a failing answer", "/fails", { authorization }, "[1]", 500],
])("answers %s", async (_name, route, headers, body, status) => {
  const answered = new Promise((resolve, reject) => {
    request(server.url + route, { method: "POST", headers }, (response) =>
      resolve(response.resume().statusCode),
    )
      .on("error", reject)
      .end(body);
  });
  expect(await answered).toBe(status);
});
