/*
 * Turns the lexer's flat token list into a tree of text, macro, malformed and limit nodes by
 * recursive descent. The nested functions share one cursor, position, and one counter of openings,
 * and each consumes the tokens it answers for. The source of every node is cut from the raw
 * tokens, so the sources of the document's nodes joined in order give the input back.
 */
import type { MacroLimits } from "../limits/index.ts";
import type { MacroToken } from "./lexer.ts";
import { resolveMacroLimits } from "./limits.ts";

export interface MacroCall {
  readonly type: "macro";
  readonly name: string;
  /**
   * One list of nodes for each argument, since an argument can mix text with nested macros.
   */
  readonly args: readonly (readonly MacroNode[])[];
  /** 1 in running text. */
  readonly depth: number;
  /** The number of its opening in the text, which picks its random stream. */
  readonly occurrence: number;
  readonly source: string;
}

/** `source` is the node's text as written. */
export type MacroNode =
  | { readonly type: "text" | "malformed"; readonly source: string; readonly value: string }
  | { readonly type: "limit"; readonly code: "MACRO_LIMIT_NESTING"; readonly source: string }
  | MacroCall;

/**
 * Tested on the trimmed, lowercased name, so "{{ User }}" is valid and called "user".
 */
const VALID_NAME = /^[a-z_][a-z0-9_]*$/;

const malformed = (source: string): MacroNode => ({ type: "malformed", source, value: source });
const textNode = ({ raw, value }: MacroToken): MacroNode => ({ type: "text", source: raw, value });

/** Never fails: what is no valid macro becomes a node that keeps its text. */
export function parseMacros(tokens: readonly MacroToken[], limits?: Partial<MacroLimits>): MacroNode[] {
  const { maxNesting } = resolveMacroLimits(limits).limits;
  let position = 0;
  let occurrences = 0;

  const sourceFrom = (start: number) =>
    tokens
      .slice(start, position)
      .map(({ raw }) => raw)
      .join("");

  /** The next token, unless it ends a name or an argument. */
  function peekInside(): MacroToken | undefined {
    const token = tokens[position];
    return token?.type === "text" || token?.type === "open" ? token : undefined;
  }

  // Handles separators too, which reach it only in running text, where "::" is ordinary text. A
  // closing there has no partner and is malformed.
  function parseNode(token: MacroToken, depth: number): MacroNode {
    if (token.type === "open") return parseMacro(depth);
    position += 1;
    return token.type === "close" ? malformed(token.raw) : textNode(token);
  }

  function parseMacro(depth: number): MacroNode {
    const start = position;
    // Taken before the arguments are parsed, so an outer macro has a lower number than those
    // inside it: in "{{pick::{{user}}::b}}" pick is 0 and user is 1.
    const occurrence = occurrences;
    occurrences += 1;
    position += 1;
    // Stops the recursion here, which keeps the call stack within the nesting limit however many
    // openings the text has.
    if (depth > maxNesting) {
      skipToBalance();
      return { type: "limit", code: "MACRO_LIMIT_NESTING", source: sourceFrom(start) };
    }
    const name = parseName();
    const args: MacroNode[][] = [];
    while (tokens[position]?.type === "separator") {
      position += 1;
      args.push(parseArgument(depth + 1));
    }
    // Name and arguments stop only at a separator, a closing or the end. The loop has used up the
    // separators, so a token that is left must be the closing, which the next step consumes.
    if (position >= tokens.length) return malformed(sourceFrom(start));
    position += 1;
    const source = sourceFrom(start);
    return VALID_NAME.test(name)
      ? { type: "macro", name, args, depth, occurrence, source }
      : malformed(source);
  }

  function skipToBalance(): void {
    // Starts at 1 for the opening that the caller has already consumed, and stops just past its
    // closing or at the end of the tokens.
    for (let open = 1; open > 0 && position < tokens.length; position += 1) {
      if (tokens[position]?.type === "open") open += 1;
      else if (tokens[position]?.type === "close") open -= 1;
    }
  }

  /** An opening inside the name becomes part of it, which makes it invalid. */
  function parseName(): string {
    let name = "";
    // The first closing ends the macro even after an inner opening: "{{a{{b}}}}" gives the
    // malformed "{{a{{b}}" and then a stray "}}".
    for (let token = peekInside(); token; token = peekInside()) {
      name += token.value;
      position += 1;
    }
    return name.trim().toLowerCase();
  }

  function parseArgument(depth: number): MacroNode[] {
    const nodes: MacroNode[] = [];
    for (let token = peekInside(); token; token = peekInside()) nodes.push(parseNode(token, depth));
    return nodes;
  }

  const document: MacroNode[] = [];
  for (let token = tokens[0]; token; token = tokens[position]) document.push(parseNode(token, 1));
  return document;
}
