/** A program's name and its arguments, quotes taken off. */
export type ShellCall = readonly string[];
/** Calls that hand their output on to the next one. */
export type ShellPipeline = readonly ShellCall[];

export interface ShellCommand {
  /** In order; what stands inside `$(…)`, backquotes and brackets is listed too. */
  readonly pipelines: readonly ShellPipeline[];
  /** False when a quote never ends: then the calls can't be relied on. */
  readonly complete: boolean;
}

const TOKEN = new RegExp(
  [
    /(?<blank>[ \t\r]+|\\\r?\n)/,
    /(?<comment>(?<![^\s;&|()])#[^\n]*)/,
    /(?<!<)<<(?!<)-?[ \t]*(?<markQuote>["']?)(?<mark>[\w.-]+)\k<markQuote>/,
    /'(?<single>[^']*)'/,
    /"(?<double>(?:\\[\s\S]|[^"\\])*)"/,
    /\\(?<escaped>[\s\S])/,
    /(?<plain>[<>]&|&>)/,
    /(?<end>&&|\|\||[\n;()`]|&(?!>))/,
    /(?<pipe>\|&?)/,
    /(?<other>[\s\S])/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "gy",
);

const SUBSTITUTION = /\$\(([^)]*)|`([^`]*)/g;

/** Reads a command line as a POSIX shell would, as far as needed to see which programs it calls. */
export function parseShellCommand(text: string): ShellCommand {
  const pipelines: string[][][] = [];
  const substituted: ShellPipeline[] = [];
  const marks: { readonly text: string; readonly call: string[] }[] = [];
  let complete = true;
  let calls: string[][] = [];
  let call: string[] = [];
  let word: string | null = null;

  const endWord = () => {
    if (word !== null) call.push(word);
    word = null;
  };
  const endCall = () => {
    endWord();
    if (call.length) calls.push(call);
    call = [];
  };
  const endPipeline = () => {
    endCall();
    if (calls.length) pipelines.push(calls);
    calls = [];
  };
  /** The shell runs these even between double quotes. */
  const takeSubstitutions = (quoted: string) => {
    for (const [, inner, backquoted] of quoted.matchAll(SUBSTITUTION)) {
      substituted.push(...parseShellCommand(inner ?? backquoted ?? "").pipelines);
    }
  };

  const token = new RegExp(TOKEN);
  for (let match = token.exec(text); match; match = token.exec(text)) {
    const { blank, comment, mark, single, double, escaped, end, pipe, plain, other } = match.groups ?? {};
    if (blank !== undefined) endWord();
    else if (comment !== undefined) continue;
    else if (mark !== undefined) marks.push({ text: mark, call });
    else if (end !== undefined) {
      endPipeline();
      if (end === "\n") token.lastIndex = takeDocuments(text, token.lastIndex, marks.splice(0));
    } else if (pipe !== undefined) endCall();
    else {
      if (double !== undefined) takeSubstitutions(double);
      if (other === '"' || other === "'") complete = false;
      const piece = single ?? double?.replace(/\\(["\\$`])/g, "$1") ?? escaped ?? plain ?? other ?? "";
      word = (word ?? "") + piece;
    }
  }
  endPipeline();
  return { pipelines: [...pipelines, ...substituted], complete };
}

/**
 * Gives each call the document that follows its line as one more argument, and where the command goes on.
 * Without an end mark there is none: `1<<2` looks like the beginning of one.
 */
function takeDocuments(
  text: string,
  start: number,
  marks: readonly { readonly text: string; readonly call: string[] }[],
): number {
  let position = start;
  for (const mark of marks) {
    const lines = text.slice(position).split("\n");
    const length = lines.findIndex((line) => line.trim() === mark.text);
    if (length < 0) continue;
    mark.call.push(lines.slice(0, length).join("\n"));
    position += lines.slice(0, length + 1).join("\n").length;
  }
  return position;
}
