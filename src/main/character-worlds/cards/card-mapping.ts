import type { ImportLimits } from "../limits/index.ts";
import {
  executableKey,
  isJsonArray,
  isJsonObject,
  type JsonObject,
  JsonPointerStack,
  type JsonValue,
  ParseBudget,
  sortedMembers,
} from "../plain-data/index.ts";
import { CompatibilityReport } from "./compatibility-report.ts";
import type { ReportSection } from "./types.ts";

/** What the steps that map one card share: its position, its budget, its report, and the members they took. */
export class CardMapping {
  readonly limits: ImportLimits;
  readonly budget: ParseBudget;
  readonly report: CompatibilityReport;
  readonly pointer = new JsonPointerStack();
  readonly #consumed = new Map<JsonObject, Set<string>>();

  constructor(limits: ImportLimits) {
    this.limits = limits;
    this.budget = new ParseBudget(limits);
    this.report = new CompatibilityReport(limits);
  }

  /** Reports the present position, or the member or item of it that `token` names. */
  classify(section: ReportSection, token?: string | number): void {
    if (token === undefined) this.report.add(section, this.pointer);
    else this.pointer.at(token, () => this.report.add(section, this.pointer));
  }

  /** Nothing at or below this member is reported as inert by `classifyRest`. */
  consumeKey(object: JsonObject, key: string): void {
    this.#consumed.set(object, (this.#consumed.get(object) ?? new Set<string>()).add(key));
  }

  /** Reports the leaves of an unmapped value inside a consumed member. Its executable keys wait for `classifyRest`. */
  classifyInert(value: JsonValue): void {
    this.#visit(value, true, (key, member) => {
      if (typeof key === "number" || !executableKey(key)) this.classifyInert(member);
    });
  }

  /** The last walk: every leaf that no step consumed is inert, and every executable key is reported, wherever it is. */
  classifyRest(value: JsonValue, unconsumed = true): void {
    const consumed = isJsonObject(value) ? this.#consumed.get(value) : undefined;
    this.#visit(value, unconsumed, (key, member) => {
      if (typeof key === "number") this.classifyRest(member, unconsumed);
      else if (executableKey(key)) this.classify("rejectedExecutable");
      else this.classifyRest(member, unconsumed && !consumed?.has(key));
    });
  }

  /** An empty list or record counts as a leaf. */
  #visit(
    value: JsonValue,
    inert: boolean,
    visitChild: (key: string | number, child: JsonValue) => void,
  ): void {
    this.budget.consume();
    const children = isJsonArray(value)
      ? [...value.entries()]
      : isJsonObject(value)
        ? sortedMembers(value)
        : [];
    if (inert && children.length === 0) this.classify("preservedInert");
    for (const [key, child] of children) this.pointer.at(key, () => visitChild(key, child));
  }
}
