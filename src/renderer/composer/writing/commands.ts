import { client, createLatest, onLocaleChange, store, t, typeInstead } from "../../base/index.ts";
import type { Completion, CompletionMenu } from "./completion-menu.ts";

interface Command {
  name: string;
  description: string;
}

/** The whole text is the beginning of a command; null when it is anything else. */
export function commandToken(text: string): string | null {
  return /^\/([\p{L}\p{M}\p{N}_:-]*)$/u.exec(text)?.[1] ?? null;
}

const MOST_ROWS = 12;

/** Offers the slash commands of the conversation's workspace. Answers what to call after each change of the text. */
export function createCommandCompletion(input: HTMLTextAreaElement, menu: CompletionMenu): () => void {
  const lookups = createLatest();
  let known: { sessionId: string; commands: Promise<readonly Command[]> } | null = null;

  // What a command does is said in the language of the page.
  onLocaleChange(() => {
    known = null;
  });
  const commandsOf = (sessionId: string) => {
    if (known?.sessionId !== sessionId) known = { sessionId, commands: readCommands(sessionId) };
    return known.commands;
  };
  return async () => {
    const isCurrent = lookups.begin();
    const sessionId = store.get("activeSessionId");
    const typed = commandToken(input.value)?.toLowerCase();
    if (typed === undefined || !sessionId) {
      menu.close("command");
      return;
    }
    const commands = await commandsOf(sessionId);
    if (!isCurrent() || store.get("activeSessionId") !== sessionId) return;
    const fitting = commands.filter(({ name }) => name.toLowerCase().startsWith(typed)).slice(0, MOST_ROWS);
    menu.show("command", t("composer.commands"), fitting.map(complete));
  };

  function complete({ name, description }: Command): Completion {
    return {
      label: `/${name}`,
      note: description || undefined,
      choose: () => typeInstead(input, `/${name} `),
    };
  }
}

async function readCommands(sessionId: string): Promise<readonly Command[]> {
  const answer = await client.listCommands(sessionId);
  return answer.ok ? answer.commands : [];
}
