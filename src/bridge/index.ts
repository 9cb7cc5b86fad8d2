import {
  type AssistantClient,
  assistantMembers,
  isMember,
  type Member,
  type MemberTable,
  type ShellMembers,
} from "../shared/channels/index.ts";
import type { ShellPage } from "../shell/page/index.ts";

/**
 * Builds the page's only way to the main process. It holds no state, checks no payload and repeats nothing.
 * A call whose answer is a result record never rejects; one that answers a plain value rejects when it failed.
 */
export function createAssistantClient(page: ShellPage): AssistantClient {
  const members = { ...buildMembers(page, assistantMembers), ...shellMembers(page) };
  return Object.freeze(members) as AssistantClient;
}

function buildMembers(page: ShellPage, table: MemberTable): object {
  const members = Object.entries(table).map(([name, entry]) => [
    name,
    isMember(entry) ? memberFunction(page, entry) : Object.freeze(buildMembers(page, entry)),
  ]);
  return Object.fromEntries(members);
}

function memberFunction(page: ShellPage, member: Member): (...args: never[]) => unknown {
  const { channel } = member;
  switch (member.kind) {
    case "call":
      return (...args) => page.invoke(channel, ...member.pack(...args));
    case "value":
      return async () => plainValue(channel, await page.invoke(channel));
    case "send":
      return (...args) => page.send(channel, ...member.pack(...args));
    case "push":
      return (callback) => void subscribe(page, channel, callback);
    case "removable-push":
      return (callback) => subscribe(page, channel, callback);
  }
}

/** The connection reports its failures as refusals, which a caller would take for the value. */
function plainValue(channel: string, answer: unknown): unknown {
  if (typeof answer === "object" && answer !== null && "ok" in answer && answer.ok === false)
    throw new Error(`${channel} failed: ${"error" in answer ? answer.error : "no reason given"}`);
  return answer;
}

/** A listener of its own for each subscription: the shell would take a repeated callback for one. */
function subscribe(page: ShellPage, channel: string, callback: (payload: unknown) => void): () => void {
  return page.on(channel, (payload) => callback(payload));
}

function shellMembers(page: ShellPage): ShellMembers {
  return {
    getPathForFile: async (file) => {
      const path = await page.pathForFile(file).catch(() => "");
      return path || ownPath(file);
    },
    loopbackAddress: (url) => page.loopbackAddress(url),
    onConnection: (listener) => page.onConnection(listener),
  };
}

/** Some browsers let a file carry its path. */
function ownPath(file: File): string {
  return "path" in file && typeof file.path === "string" ? file.path : "";
}
