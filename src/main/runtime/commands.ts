import { type Dirent, existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Locale } from "../../shared/locales/index.ts";
import { hostFacts, PROJECT_ROOT, userDataPath } from "../config/index.ts";
import { getLocale } from "../preferences/index.ts";

/** A prompt template that the user calls by "/" and its name. */
export interface SlashCommand {
  /** As its file spells it; compared without regard to letter case. */
  readonly name: string;
  readonly source: "bundled" | "global" | "project";
  readonly description: string;
  readonly argHint: string;
  readonly template: string;
}

type TemplateText = Pick<SlashCommand, "description" | "argHint" | "template">;

const EXTENSION = ".md";

/** Where the user keeps commands for all workspaces. */
export const globalCommandsDir = () => userDataPath("commands");

/** The commands of a workspace. Read anew at each call, so that an edited file counts at once. */
export function loadCommands(workspace = ""): SlashCommand[] {
  const folders: [string, SlashCommand["source"]][] = [
    [bundledCommandsDir(), "bundled"],
    [bundledCommandsDir(getLocale()), "bundled"],
    [globalCommandsDir(), "global"],
  ];
  if (workspace.trim()) {
    for (const names of [
      [".opencode", "command"],
      [".opencode", "commands"],
      [".claude", "commands"],
    ]) {
      folders.push([path.join(workspace, ...names), "project"]);
    }
  }
  // The nearest folder comes last and wins.
  const commands = new Map<string, SlashCommand>();
  for (const [folder, source] of folders) {
    for (const [name, file] of templateFiles(folder)) {
      const text = /^[a-z][\w-]*$/i.test(name.replaceAll(":", "")) ? readText(file) : null;
      const parsed = text === null ? null : parseTemplate(text);
      if (parsed?.template) commands.set(name.toLowerCase(), { name, source, ...parsed });
    }
  }
  return [...commands.values()].sort((left, right) => left.name.localeCompare(right.name));
}

/** The English ones stand for any language that lacks them. */
function bundledCommandsDir(locale?: Locale): string {
  const roots = [hostFacts()?.resourcesDir, PROJECT_ROOT].filter((root) => root !== undefined);
  const folders = roots.map((root) =>
    path.join(root, "resources", locale ? `commands.${locale}` : "commands"),
  );
  return folders.find((folder) => existsSync(folder)) ?? "";
}

/** Names and paths; a file in a subfolder is named `folder:file`. */
function templateFiles(folder: string): [string, string][] {
  return entriesOf(folder).flatMap((entry): [string, string][] => {
    const place = path.join(folder, entry.name);
    if (!entry.isDirectory()) return isTemplate(entry) ? [[nameOf(entry), place]] : [];
    return entriesOf(place)
      .filter(isTemplate)
      .map((inner) => [`${entry.name}:${nameOf(inner)}`, path.join(place, inner.name)]);
  });
}

const isTemplate = (entry: Dirent) => entry.isFile() && entry.name.endsWith(EXTENSION);
const nameOf = (entry: Dirent) => entry.name.slice(0, -EXTENSION.length);

function entriesOf(folder: string): Dirent[] {
  try {
    return folder ? readdirSync(folder, { withFileTypes: true }) : [];
  } catch {
    // Most workspaces have no commands.
    return [];
  }
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}

/** Splits a template file into the two things that its head may say, and its body. */
export function parseTemplate(text: string): TemplateText {
  const [whole = "", head = ""] = /^---\s*?\n([\s\S]*?)\n---\s*?(?:\n|$)/.exec(text) ?? [];
  const fields = new Map<string, string>();
  for (const line of head.split("\n")) {
    const [, key, value = ""] = /^([a-z][\w-]*) *: *(.*)$/i.exec(line.trim()) ?? [];
    if (key) fields.set(key.toLowerCase(), value.replace(/^["']|["']$/g, "").trim());
  }
  return {
    description: fields.get("description") ?? "",
    argHint: fields.get("argument-hint") ?? "",
    template: text.slice(whole.length).trim(),
  };
}

/** The prompt that a typed command stands for; null when the text is none, and goes out as it was typed. */
export function expandCommand(
  input: string,
  commands: readonly SlashCommand[],
): { readonly name: string; readonly prompt: string } | null {
  const [, typed, args = ""] = /^\/([a-z][\w:-]*)(?:\s+([\s\S]*))?$/i.exec(input.trim()) ?? [];
  const command = typed && commands.find(({ name }) => name.toLowerCase() === typed.toLowerCase());
  return command ? { name: command.name, prompt: applyArgs(command.template, args) } : null;
}

/** Fills the placeholders of a template. What the user typed is never searched for placeholders. */
export function applyArgs(template: string, args: string): string {
  const whole = args.trim();
  const tokens = [...whole.matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map(
    ([token, double, single]) => double ?? single ?? token,
  );
  return template.replace(/\$(?:ARGUMENTS(?!\w)|@|([1-9]))/g, (_placeholder, position?: string) =>
    position === undefined ? whole : (tokens[Number(position) - 1] ?? ""),
  );
}
