import type { StepEnd, TimelineEntry, ToolEntry } from "../records/index.ts";

export const withStepEnd = (timeline: readonly TimelineEntry[], { id, ...end }: StepEnd): TimelineEntry[] =>
  timeline.map((entry) => (entry.kind === "tool" && entry.id === id ? { ...entry, ...end } : entry));

const isMail = (entry: TimelineEntry): entry is ToolEntry =>
  entry.kind === "tool" && entry.name === "mail_send_mail";
const hasNoEnd = ({ status, result }: ToolEntry): boolean => status === "failed" && !result;

/** In a turn that was cut off: nobody knows yet whether it went out. */
export const isMailInDoubt = (entry: TimelineEntry): entry is ToolEntry => isMail(entry) && hasNoEnd(entry);

/** How the other mails of such a turn have ended, by their calls. */
export const mailEndsIn = (timeline: readonly TimelineEntry[]): ReadonlyMap<string, ToolEntry["status"]> =>
  new Map(
    timeline.filter(isMail).flatMap((mail) => (hasNoEnd(mail) ? [] : [[mail.id, mail.status] as const])),
  );
