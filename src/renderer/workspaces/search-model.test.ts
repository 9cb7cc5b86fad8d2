/*
 * Pins how conversations are dated, ordered, described by their distance in time and found by
 * text. Tables of inputs cover the parsing and rounding limits, and small lists cover order and
 * search. The current time is passed in as a constant, so no result depends on the clock.
 */
import { expect, test } from "vitest";
import type { ProjectSummary } from "../base/index.ts";
import {
  latestSession,
  recentSessions,
  relativeTimeValue,
  searchWorkspaceTargets,
  sessionRelativeValue,
  sortSessionsByRecency,
  timestampValue,
} from "./search-model.ts";

const NOW = Date.UTC(2026, 4, 1, 12);
const session = (id: string, updatedAt: unknown, createdAt?: unknown) => ({ id, updatedAt, createdAt });
const ids = (sessions: { id: string }[]) => sessions.map(({ id }) => id).join("");

// Strings need a time and a zone: 10:00 at +08:00 is 02:00 UTC, and digits past the milliseconds
// are dropped. Days that do not exist give null instead of rolling over into the next month.
test.each([
  ["2024-05-01t10:00z", Date.UTC(2024, 4, 1, 10)],
  [" 2024-05-01T10:00:00.123456+08:00 ", Date.UTC(2024, 4, 1, 2, 0, 0, 123)],
  ["2024-02-29T00:00Z", Date.UTC(2024, 1, 29)],
  [-5, -5],
  ["2023-02-29T00:00Z", null],
  ["2024-04-31T10:00:00Z", null],
  ["2024-05-01", null],
  ["2024-05-01T10:00:00", null],
  ["2024-05-01T24:00:00Z", null],
  ["2024-05-01T10:00:00+24:00", null],
  [new Date(Number.NaN), null],
  [Number.POSITIVE_INFINITY, null],
  [undefined, null],
])("the time of %s", (value, expected) => {
  expect(timestampValue(value)).toBe(expected);
});

test("conversations stand by their last use, broken dates at the end as they came", () => {
  // The update time of "b" is no real day, so its creation time counts. That equals the time of
  // "c", and "b" stays ahead because it is listed first.
  const list = [
    session("x", "yesterday"),
    session("b", "2024-02-30T10:00:00Z", "2024-02-02T10:00:00Z"),
    session("a", "2024-03-01T10:00:00Z"),
    session("y", null),
    session("c", "2024-02-02T10:00:00Z"),
  ];
  expect(ids(sortSessionsByRecency(list))).toBe("abcxy");
  expect(ids(recentSessions({ sessions: list }))).toBe("abc");
  // A fractional limit is rounded down, here to 2.
  expect(ids(recentSessions({ sessions: list }, 2.7))).toBe("ab");
  expect(recentSessions({ sessions: list }, -1)).toEqual([]);
  expect(latestSession({ sessions: list })?.id).toBe("a");
  expect(latestSession(null)).toBeNull();
});

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

// Pairs sit on both sides of a rounding limit: 344 days are 11.47 months and give 11, while 345
// are 11.5, round to 12 and so become one year.
test.each([
  [45 * SECOND, 0, "second"],
  [89 * SECOND, 1, "minute"],
  [90 * SECOND, 2, "minute"],
  [59.5 * MINUTE, 1, "hour"],
  [23.5 * HOUR, 1, "day"],
  [29.5 * DAY, 1, "month"],
  [344 * DAY, 11, "month"],
  [345 * DAY, 1, "year"],
  [600 * DAY, 2, "year"],
])("%i ms away are %i %s", (distance, value, unit) => {
  // Negating 0 would give -0, which toEqual tells apart from 0.
  expect(relativeTimeValue(NOW - distance, NOW)).toEqual({ value: value && -value, unit });
  expect(relativeTimeValue(NOW + distance, NOW)).toEqual({ value, unit });
  // The unreadable update time makes the creation time count.
  expect(sessionRelativeValue({ updatedAt: "?", createdAt: NOW + distance }, NOW)).toEqual({ value, unit });
});

test("a search finds workspaces by name and path, and conversations by title alone", () => {
  // An empty time is unreadable, so such a conversation sorts after the dated ones.
  const project = (name: string, path: string, titles: Record<string, string>) =>
    ({
      name,
      path,
      sessions: Object.entries(titles).map(([title, updatedAt]) => ({ title, updatedAt })),
    }) as unknown as ProjectSummary;
  const projects = [
    project("docs", "/home/docs", { "Read the docs": "2024-01-01T00:00Z", Plan: "" }),
    project("Haus", "/home/haus", {
      文档整理: "",
      "DOCS, later": "2024-05-01T00:00Z",
      "متأخرات الشقة ٢": "",
    }),
  ];
  const found = (query: string) => {
    const { workspaces, sessions } = searchWorkspaceTargets(projects, query);
    return [workspaces.map(({ name }) => name), sessions.map((hit) => hit.session.title)];
  };
  expect(found("  ")).toEqual([[], []]);
  // "Plan" is not found although its workspace is, and the hit from May precedes the one from
  // January.
  expect(found(" Docs ")).toEqual([["docs"], ["DOCS, later", "Read the docs"]]);
  // Name and path are searched as one text, "docs /home/docs".
  expect(found("docs /home")).toEqual([["docs"], []]);
  expect(found("文档")).toEqual([[], ["文档整理"]]);
  // As most people type it.
  expect(found("متاخرات الشقه 2")).toEqual([[], ["متأخرات الشقة ٢"]]);
});
