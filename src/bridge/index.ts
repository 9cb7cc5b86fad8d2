import { type AssistantClient, assistantMembers, type Member } from "../shared/channels/index.ts";
import type { ShellPage } from "../shell/page/index.ts";

function memberFunction(page: ShellPage, member: Member): (...args: never[]) => unknown {
  if (member.kind === "push")
    return (callback: (payload: unknown) => void) => page.on(member.channel, callback);
  if (member.kind === "send") return (...args) => page.send(member.channel, ...member.pack(...args));
  return (...args) => page.invoke(member.channel, ...member.pack(...args));
}

/** Builds the page's only way to the main process. It holds no state, checks nothing and retries nothing. */
export function createAssistantClient(page: ShellPage): AssistantClient {
  const entries = Object.entries(assistantMembers).map(([name, member]) => [
    name,
    memberFunction(page, member),
  ]);
  return Object.freeze(Object.fromEntries(entries)) as AssistantClient;
}
