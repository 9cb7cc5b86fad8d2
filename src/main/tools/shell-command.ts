/** One program with what it is given. Quotes are taken off; `$NAME`, `${…}` and `$(…)` stay as written. */
export interface ShellCall {
  /** The program and its arguments. Empty for a call that is only a redirection. */
  readonly words: string[];
  /** The files that its output is redirected to. */
  readonly outputs: string[];
  /** The texts that it reads through `<<` and `<<<`. */
  readonly documents: string[];
  /** The nearest call of the same shell that must have succeeded for this one to run: `first && this`. */
  readonly afterSuccessOf: ShellCall | null;
  /** The call that left the shell as this one finds it. What stands in brackets or `$(…)` leaves it as it was before them. */
  readonly follows: ShellCall | null;
}

/** Calls that hand their output on to the next one. */
export type ShellPipeline = readonly ShellCall[];

export interface ShellCommand {
  /** In order; what stands inside `$(…)`, backquotes and brackets is listed too. */
  readonly pipelines: readonly ShellPipeline[];
  /** False when a quote never ends, or brackets nest without end: then the calls can't be relied on. */
  readonly complete: boolean;
}

/** Reads a command line as a POSIX shell would, as far as needed to see what it calls and where it writes. */
export function parseShellCommand(text: string): ShellCommand {
  const found = { pipelines: [], complete: true };
  new Reader(text, found, 0).readCalls("");
  return found;
}

const MAX_DEPTH = 40;
const BLANK = /(?:[ \t\r]|\\\r?\n)+|#[^\n]*/y;
const REDIRECTION = /(?:\d+|\{\w+\})?(&>>?|<<<|<<-?|<>|[<>]&|>[>|]?|<)(?!\()/y;
const PIPE = /\|(?!\|)&?/y;
const SEPARATOR = /&&|\|\||[\n;&)]/y;
const PLAIN = /[^\s;&|()<>'"`\\$]+/y;
const QUOTED_PLAIN = /[^"`\\$}]+/y;
const SINGLE_QUOTED = /'([^']*)'/y;
const DOLLAR_QUOTED = /\$'((?:\\[\s\S]|[^'\\])*)'/y;
const BACKQUOTED = /`((?:\\[\s\S]|[^`\\])*)`/y;
/** `$((a + 1))` runs nothing. */
const SUM = /\$\(\((?:[^()`$]|\$(?![({]))*\)\)/y;

interface AnnouncedDocument {
  readonly mark: string;
  /** The shell runs substitutions in a document unless its mark is quoted. */
  readonly isExpanded: boolean;
  readonly call: ShellCall;
}

const newCall = (afterSuccessOf: ShellCall | null, follows: ShellCall | null): ShellCall => ({
  words: [],
  outputs: [],
  documents: [],
  afterSuccessOf,
  follows,
});

class Reader {
  readonly #text: string;
  readonly #found: { readonly pipelines: ShellPipeline[]; complete: boolean };
  readonly #announced: AnnouncedDocument[] = [];
  #depth: number;
  #at = 0;
  /** The last call that the shell has made where the text is read. */
  #last: ShellCall | null;

  constructor(
    text: string,
    found: { pipelines: ShellPipeline[]; complete: boolean },
    depth: number,
    last: ShellCall | null = null,
  ) {
    this.#text = text;
    this.#found = found;
    this.#depth = depth;
    this.#last = last;
  }

  /** Reads to the end of the text, or past the closing bracket. */
  readCalls(closer: ")" | ""): void {
    if (this.#isTooDeep()) return;
    this.#depth += 1;
    let calls: ShellCall[] = [];
    const lastBefore = this.#last;
    let call = newCall(null, lastBefore);
    /** After `||` a call may be passed over, and what follows its `&&` runs all the same. */
    let mayBePassedOver = false;
    const endCall = () => {
      if (call.words.length || call.outputs.length) calls.push(call);
      call = newCall(call.afterSuccessOf, this.#last);
    };
    const endPipeline = (separator = "") => {
      endCall();
      if (calls.length) this.#found.pipelines.push(calls);
      if (separator !== "&&") mayBePassedOver = separator === "||";
      // The calls of a pipeline run in shells of their own.
      const succeeded = (calls.length === 1 && calls[0]) || call.afterSuccessOf;
      this.#last = calls.at(-1) ?? this.#last;
      call = newCall(separator === "&&" && !mayBePassedOver ? succeeded : null, this.#last);
      calls = [];
    };
    while (this.#at < this.#text.length) {
      if (this.#take(BLANK) || this.#readRedirection(call)) continue;
      if (this.#take(PIPE)) {
        endCall();
        continue;
      }
      const separator = this.#take(SEPARATOR)?.[0];
      if (separator === closer) break;
      if (separator === "\n") this.#readDocuments();
      // A line that ends in a pipe, `&&` or `||` goes on in the next one.
      const goesOn = calls.length > 0 || call.afterSuccessOf !== null || mayBePassedOver;
      if (separator === "\n" && goesOn && !call.words.length && !call.outputs.length) continue;
      if (separator) endPipeline(separator);
      else if (this.#skip("(")) {
        endPipeline();
        this.readCalls(")");
      } else call.words.push(this.#readWord());
    }
    endPipeline();
    this.#last = lastBefore;
    this.#depth -= 1;
  }

  #readRedirection(call: ShellCall): boolean {
    const operator = this.#take(REDIRECTION)?.[1];
    if (!operator) return false;
    this.#take(BLANK);
    const start = this.#at;
    const target = this.#readWord();
    const isDescriptor = operator === ">&" && /^(?:\d+-?|-)$/.test(target);
    // Between double brackets the signs compare.
    const compares =
      call.words.includes("[[") &&
      !call.words.includes("]]") &&
      /^(?:\[\[|if|elif|while|!)$/.test(call.words[0] ?? "");
    if (operator === "<<<") call.documents.push(target);
    else if (operator.startsWith("<<")) {
      this.#announced.push({ mark: target, isExpanded: this.#text.slice(start, this.#at) === target, call });
    } else if (operator.includes(">") && !isDescriptor && !compares) call.outputs.push(target);
    return true;
  }

  /** Without an end mark there is no document: `$((1<<2))` looks like the beginning of one. */
  #readDocuments(): void {
    for (const { mark, isExpanded, call } of this.#announced.splice(0)) {
      const lines = this.#text.slice(this.#at).split("\n");
      const length = lines.findIndex((line) => line.trim() === mark);
      if (length < 0) continue;
      const document = lines.slice(0, length).join("\n");
      call.documents.push(document);
      if (isExpanded) this.#inner(document).#readQuoted("");
      this.#at += lines.slice(0, length + 1).join("\n").length + 1;
    }
  }

  #readWord(): string {
    let word = "";
    for (let piece = this.#readPiece(); piece !== null; piece = this.#readPiece()) word += piece;
    return word;
  }

  /** Null at the end of the word. */
  #readPiece(): string | null {
    const plain = this.#take(PLAIN)?.[0] ?? this.#take(SINGLE_QUOTED)?.[1];
    if (plain !== undefined) return plain;
    const escaped = this.#take(DOLLAR_QUOTED)?.[1];
    if (escaped !== undefined) return escaped.replaceAll("\\n", "\n");
    if (this.#skip('"') || this.#skip('$"')) return this.#readQuoted('"');
    if (this.#skip("\\\n")) return "";
    if (this.#skip("\\")) return this.#next();
    const expansion = this.#readExpansion(["$(", "<(", ">("]);
    if (expansion !== null) return expansion;
    if (/^[ \t\r\n;&|()<>]?$/.test(this.#text.charAt(this.#at))) return null;
    const other = this.#next();
    if (other === "'" || other === "`") this.#found.complete = false;
    return other;
  }

  /** Text in which only expansions have a meaning, up to and past `closer`. */
  #readQuoted(closer: '"' | "}" | ""): string {
    if (this.#isTooDeep()) return "";
    this.#depth += 1;
    let text = "";
    while (!(closer && this.#skip(closer))) {
      if (this.#at >= this.#text.length) {
        if (closer) this.#found.complete = false;
        break;
      }
      text +=
        this.#take(QUOTED_PLAIN)?.[0] ??
        this.#take(/\\(["\\$`])/y)?.[1] ??
        this.#readExpansion(["$("]) ??
        this.#next();
    }
    this.#depth -= 1;
    return text;
  }

  /** Lists the calls inside it, and gives it as written; backquotes as `$(…)`. */
  #readExpansion(openers: readonly string[]): string | null {
    const start = this.#at;
    const backquoted = this.#take(BACKQUOTED)?.[1];
    if (backquoted !== undefined) {
      this.#inner(backquoted.replace(/\\([`\\$])/g, "$1")).readCalls("");
      return `$(${backquoted})`;
    }
    if (this.#take(SUM)) return this.#text.slice(start, this.#at);
    if (this.#skip("${")) this.#readQuoted("}");
    else if (openers.some((opener) => this.#skip(opener))) this.readCalls(")");
    else return null;
    return this.#text.slice(start, this.#at);
  }

  #inner(text: string): Reader {
    return new Reader(text, this.#found, this.#depth + 1, this.#last);
  }

  #isTooDeep(): boolean {
    if (this.#depth > MAX_DEPTH) this.#found.complete = false;
    return this.#depth > MAX_DEPTH;
  }

  #take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at;
    const match = pattern.exec(this.#text);
    if (match) this.#at = pattern.lastIndex;
    return match;
  }

  #skip(expected: string): boolean {
    const isThere = this.#text.startsWith(expected, this.#at);
    if (isThere) this.#at += expected.length;
    return isThere;
  }

  #next(): string {
    this.#at += 1;
    return this.#text.charAt(this.#at - 1);
  }
}
