import { isPlainRecord, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { expandSafeMacros } from "../macros/index.ts";
import { firstCodePoints } from "../plain-data/index.ts";
import type {
  CardRevision,
  CompilerInput,
  ContextWarning,
  FatalDiagnostic,
  OmittedRow,
  PartialDiagnostic,
} from "./records.ts";
import { redactBlockedDirectives } from "./redaction.ts";

/** More prose than any budget holds, and in Chinese still less than the macro expander takes. */
const MAX_FIELD_CHARS = 80 * 1024;
const MAX_NAMED_MACRO_WARNINGS = 5;

/** The record in which a card keeps its fields. */
export function profileOf({ canonical }: CardRevision): LooseRecord {
  return isPlainRecord(canonical.profile) ? canonical.profile : canonical;
}

/** What `{{user}}` stands for, in the language of the text: "是User的妹妹" would be none. */
function userIn(text: string): string {
  if (/\p{Script=Han}/u.test(text)) return "用户";
  return /\p{Script=Arabic}/u.test(text) ? "المستخدم" : "User";
}

/** One run of the compiler: it prepares strangers' texts, and notes what it had to change or leave out. */
export class Compilation {
  readonly warnings: ContextWarning[] = [];
  readonly omitted: OmittedRow[] = [];
  readonly #input: CompilerInput;
  readonly #macroWarnings: string[] = [];
  #characterName = "";

  constructor(input: CompilerInput) {
    this.#input = input;
  }

  diagnose(code: FatalDiagnostic | PartialDiagnostic): void {
    try {
      this.#input.onDiagnostic?.(code);
    } catch {
      // Whoever only listens cannot fail the turn.
    }
  }

  /** First of all, since `{{char}}` stands for the answer from here on. */
  prepareName(name: unknown): string {
    this.#characterName = this.redact("name", this.#expand(textOf(name).trim()).trim());
    return this.#characterName;
  }

  /** Redacts after the macros, which could put a blocked phrase together. */
  prepareField(field: string, value: unknown): string {
    return this.redact(field, this.expandMacros(this.boundFieldText(value)));
  }

  expandMacros(text: string): string {
    return text.includes("{{") ? this.#expand(text).trim() : text;
  }

  redact(field: string, text: string): string {
    return redactBlockedDirectives(field, text, this.warnings);
  }

  /** Trimmed. */
  boundFieldText(value: unknown): string {
    return firstCodePoints(textOf(value).trim(), MAX_FIELD_CHARS);
  }

  /** After the last expansion. */
  summarizeMacroWarnings(): void {
    const count = this.#macroWarnings.length;
    const codes = this.#macroWarnings.slice(0, MAX_NAMED_MACRO_WARNINGS);
    if (count > 0) this.warnings.push({ code: "CHARACTER_MACRO_WARNINGS", count, codes });
  }

  /** Random macros repeat their choices for as long as the binding stays. */
  #expand(text: string): string {
    const { snapshot, macroContext } = this.#input;
    const seed = `${snapshot?.characterRevisionId ?? "native"}:${snapshot?.bindingVersion}`;
    const names = { user: userIn(text), ...macroContext, char: this.#characterName };
    const expanded = expandSafeMacros(text, { ...names, seed });
    for (const { code } of expanded.warnings) this.#macroWarnings.push(code);
    return expanded.text;
  }
}
