import type { ScheduledTask, ScheduleSpec } from "./scheduled-task.ts";

export type ScheduledTaskDraft = {
  title: string;
  prompt: string;
  /** Missing where no model has read what was asked for. */
  reminds?: boolean;
  schedule: ScheduleSpec;
  scheduleText: string;
  /** ISO 8601, or null while nothing is due. */
  nextRunAt: string | null;
  permissionMode: string;
  sessionId: string;
  projectId: string;
};

/** What a card can change of a task. */
export type TaskField = "title" | "prompt" | "reminds" | "schedule";

/** What a created task left in the card that offered it. */
export type CreatedTask = { id: string; title?: string; scheduleText?: string; nextRunAt?: string | null };

/** Where a task runs, and who does it. */
export type TaskHome = Pick<ScheduledTask, "projectId" | "sessionId" | "characterId">;

/** Offers a task in a conversation. It stands as `scheduledDraft` in the `meta` of the message that shows it. */
export type ScheduledDraftCard = {
  /**
   * "rejecting" while the text is on its way to the agent as an ordinary message; "withdrawn" when the agent took the card
   * back, since the user said that they no longer want it; "replaced" once a newer card offers the same task.
   */
  status: "pending" | "rejecting" | "rejected" | "withdrawn" | "replaced" | "created";
  /** "agent" for a card that the agent put up: no message of the user's waits behind it. */
  source: string;
  originalText: string;
  /**
   * The task that the card changes or removes. It makes one without this. Of the draft only `fields` are changed: what
   * else stands there may have another value by now. Cards of earlier versions change them all.
   */
  change?: {
    taskId: string;
    fields?: readonly TaskField[];
    removes?: true;
    /** The character that takes the task over. */
    characterId?: string;
    /** The task's words are the user's and another conversation's, whose model knows something private. */
    isPrivate?: true;
    /** What the task held of these fields when the card's words for them were written. Missing in cards of earlier versions. */
    before?: Partial<Pick<ScheduledTaskDraft, TaskField>>;
    /** What the task has held of them since, as the card shows it to the user beside its own words. */
    newer?: Partial<Pick<ScheduledTaskDraft, TaskField>>;
  };
  draft: ScheduledTaskDraft;
  /**
   * That of the task from which a new one goes on, or with the character that the user wants for it. Without it, the new one
   * belongs to the card's conversation and to who answers there.
   */
  home?: TaskHome;
  /** Who does the task, where somebody else has put up the card or the user has chosen. Empty for Tovix as itself. */
  doneBy?: string;
  createdAt: string;
  updatedAt?: string;
  taskId?: string;
  task?: CreatedTask;
  /** Nobody had pressed its button when the time of its reminder came, and that has made the task. */
  isUnanswered?: true;
  rejectedAt?: string;
};
