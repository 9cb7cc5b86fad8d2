import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { InMemoryTransport } from "@modelcontextprotocol/sdk/inMemory.js";
import { expect, onTestFinished, test } from "vitest";
import { unconfirmedSend } from "../../../shared/connector-bridge/index.ts";
import { createMailMcpServer } from "./server.ts";

test.each([
  [{ ok: false, error: "SEND_FAILED", message: "No such user" }, true],
  [unconfirmedSend("Timeout"), false],
  [{ ok: true }, false],
])("only a mail that surely did not go fails the call: %j", async (result, fails) => {
  const [near, far] = InMemoryTransport.createLinkedPair();
  const client = new Client({ name: "test", version: "1" });
  await Promise.all([createMailMcpServer(async () => result).connect(far), client.connect(near)]);
  onTestFinished(() => client.close());
  const letter = { accountId: "a", to: "li@example.test", subject: "Offer", text: "Hello" };
  const { content, isError = false } = await client.callTool({ name: "send_mail", arguments: letter });
  expect([content, isError]).toEqual([[{ type: "text", text: JSON.stringify(result) }], fails]);
});
