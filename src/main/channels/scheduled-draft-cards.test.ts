import { expect, it } from "vitest";
import { aDraftCard } from "../../shared/records/records-fixture.ts";
import type { ScheduledTaskManager } from "../schedules/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { createFromCard } from "./scheduled-draft-cards.ts";

const secondsAgo = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();

it.each([
  [90, "AI_DRAFT_INVALID_NEXT_RUN"],
  [20, "asked"],
])("a card offered %i seconds ago, whose time came 30 seconds ago, is answered with %s", (offered, error) => {
  const schedule = { type: "once", at: secondsAgo(30) } as const;
  const message = { meta: { scheduledDraft: aDraftCard({ schedule }, { createdAt: secondsAgo(offered) }) } };
  const sessions: unknown = { findMessage: () => message };
  const scheduler: unknown = { list: () => [], create: () => ({ ok: false, error: "asked" }) };
  const choice = { sessionId: "s", projectId: "p", messageId: "m" };
  expect(createFromCard(sessions as SessionManager, scheduler as ScheduledTaskManager, choice)).toEqual({
    ok: false,
    error,
  });
});
