/*
 * Says which decorator names are known, which values each takes and which entry fields it
 * overrides. A lookup in `RECOGNIZED` gives a rule, and its `read` turns the text after the name
 * into an effect, or null if the text does not fit. Rules judge one line alone; clashes between
 * lines are left to the caller, who compares the effects' `target`.
 */
import { MAX_WORLD_BOOK_DEPTH, MAX_WORLD_BOOK_MESSAGE_COUNT } from "../limits/index.ts";
import { POSITION_STRINGS } from "./positions.ts";
import {
  type DecoratorOverrides,
  type InsertionPosition,
  type OverriddenFields,
  ROLE_VALUES,
} from "./records.ts";

/** What a valid decorator line does if it applies. */
export interface DecoratorEffect {
  readonly section: keyof DecoratorOverrides;
  /** Of several lines with one target only one applies. */
  readonly target: string;
  /**
   * Null for a flag, which carries no value of its own.
   */
  readonly value: string | number | null;
  readonly fields: OverriddenFields;
}

interface DecoratorRule {
  readonly kind: "flag" | "int" | "enum" | "position";
  /** Null when the value is not one that the decorator takes. */
  read(value: string): DecoratorEffect | null;
}

/** The card format's "personality" and "scenario" have no position here. */
const POSITION_VALUES = new Map<string, InsertionPosition>([
  ["after_desc", "after_character"],
  ["before_desc", "before_character"],
  ...POSITION_STRINGS,
]);

/**
 * Takes no value at all, so any text after the name makes the line invalid.
 */
const flag = (target: string, state: string): DecoratorRule => ({
  kind: "flag",
  read: (text) =>
    text === "" ? { section: "activation", target, value: null, fields: { [target]: state } } : null,
});

/**
 * Accepts plain digits from 0 up to and including `maximum`. "007" reads as 7, while "-1", "2.5"
 * and an empty value are refused.
 */
const integer = (maximum: number, effect: (value: number) => DecoratorEffect): DecoratorRule => ({
  kind: "int",
  read: (text) => (/^[0-9]+$/.test(text) && Number(text) <= maximum ? effect(Number(text)) : null),
});

const count = (target: string) =>
  integer(MAX_WORLD_BOOK_MESSAGE_COUNT, (value) => ({
    section: "activation",
    target,
    value,
    fields: { [target]: value },
  }));

/**
 * Both names write the same `depth` field but keep separate targets, so the caller must let only
 * one through. `reverse_depth 3` gives depth 3 with `reverseDepth` true.
 */
const depth = (target: "depth" | "reverseDepth") =>
  integer(MAX_WORLD_BOOK_DEPTH, (value) => ({
    section: "insertion",
    target,
    value,
    fields: { depth: value, reverseDepth: target === "reverseDepth" },
  }));

/**
 * Undefined means that the lookup found no such value, which makes the line invalid.
 */
const placement = (target: string, value: string | undefined): DecoratorEffect | null =>
  value === undefined ? null : { section: "insertion", target, value, fields: { [target]: value } };

/**
 * Names that share a target compete: `activate` with `dont_activate`, and the three names for
 * `activateOnlyAfter` with one another.
 */
export const RECOGNIZED: ReadonlyMap<string, DecoratorRule> = new Map<string, DecoratorRule>([
  ["activate", flag("forceState", "activate")],
  ["dont_activate", flag("forceState", "suppress")],
  ["activate_only_after", count("activateOnlyAfter")],
  ["activate_after", count("activateOnlyAfter")],
  ["activate_count", count("activateOnlyAfter")],
  ["is_greeting", count("greetingIndex")],
  ["scan_depth", count("scanDepthMessages")],
  ["keep_activate_after_match", flag("statefulMatch", "keep")],
  ["dont_activate_after_match", flag("statefulMatch", "suppress")],
  [
    "role",
    {
      kind: "enum",
      read: (text) =>
        placement(
          "role",
          ROLE_VALUES.find((role) => role === text),
        ),
    },
  ],
  ["position", { kind: "position", read: (text) => placement("position", POSITION_VALUES.get(text)) }],
  ["depth", depth("depth")],
  ["reverse_depth", depth("reverseDepth")],
]);
