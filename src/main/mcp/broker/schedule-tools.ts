/*
 * Gives the model two tools for scheduled tasks: one lists the user's tasks and open cards, the
 * other checks a wish and turns it into a proposal for a card. Neither handler stores anything;
 * the proposal goes back in the tool's result. Stored tasks pass through one filter that keeps
 * those of the calling user and masks the words of private ones, so both tools work on the same
 * reduced view. The card tool then checks in a fixed order, refusing with a code and a hint,
 * before it builds the proposal and a note on what the card would overwrite, keep or miss.
 */
import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import {
  computeNextRunAt,
  describeScheduleToModel,
  hasPassed,
  localTimeOf,
  nextRunOfChanged,
  normalizeScheduleSpec,
  SCHEDULE_SHAPES,
  withoutCondition,
} from "../../../shared/calendar/index.ts";
import { ASK_FOR_SILENCE } from "../../../shared/conversation/index.ts";
import { KEPT_PRIVATE_NAME } from "../../../shared/engine-plugins/index.ts";
import type { ScheduledDraftCard, ScheduledTaskRun, ScheduleSpec } from "../../../shared/records/index.ts";
import {
  SCHEDULE_CARD_TOOL,
  SCHEDULE_LIST_TOOL,
  type ScheduleProposal,
  tellUnanswered,
} from "../../../shared/turn/index.ts";
import { forSearch, textOf } from "../../../shared/values/index.ts";
import { ownerScopeFromPrincipal } from "../../identity/index.ts";
import type { StoredTask } from "../../store/index.ts";
import type { ToolBrokerContext } from "./context.ts";
import { brokerTool } from "./definition.ts";

/**
 * A stored task together with facts about its conversation, its character and its last run, which
 * the injected reader has to supply.
 */
interface TaskToRead extends StoredTask {
  /** Whether it is still there to run the task. */
  readonly hasConversation: boolean;
  /** Its title. Missing while something is private. */
  readonly conversation?: string | undefined;
  /** The name of who does it. Missing for the assistant as itself. */
  readonly character?: string | undefined;
  /**
   * Null and missing mean the same here: describeRun tells both as "none".
   */
  readonly lastRun?: ScheduledTaskRun | null;
}

/** Every stored task, whoever owns it. */
export type ReadTasks = () => Promise<readonly TaskToRead[]>;

/** The cards that still wait for their click, whoever they were offered to. */
export type ReadOpenCards = () => Promise<
  readonly {
    /**
     * Compared after ownerScopeFromPrincipal has reduced it, not as it stands.
     */
    readonly ownerPrincipal: string;
    /**
     * Decides how much of the card is told: its title and condition go to this conversation alone.
     */
    readonly sessionId: string;
    readonly taskId: string;
    /**
     * A card without `change` offers a new task; with one it changes or removes an existing task.
     */
    readonly card: ScheduledDraftCard;
    /** The title of the conversation. Missing while something is private. */
    readonly conversation?: string | undefined;
  }[]
>;

/** Those of the caller's user. */
type ReadCharacters = (
  context: ToolBrokerContext,
) => Promise<readonly { readonly entityId: string; readonly name?: string }[]>;

/**
 * The model reads this as one text. The handler enforces part of it, such as the refusal of work
 * that asks the user first; other parts, such as what to say about the button, rest on these words
 * alone.
 */
const CARD_DESCRIPTION = [
  'Put up a card with which the user schedules a task or reminder: once or repeatedly, in any words, also when they only name a time, as in "tomorrow at 7 send me the packing list". With taskId the card changes that task, with remove it removes it: put that up at once where a task has lost its purpose, since whoever is asked in words first has to agree twice. When the user no longer wants what an open card offers, take the card back with withdraw.',
  "Call it whenever the user wants something done or told later; never for a text, table or plan that merely speaks of times.",
  "Nothing is scheduled before the user presses the card's button, which stands below your answer: say that in one short sentence, and never that it is done. Several cards of one answer also have a button for all, below the last: call it that, since what stands on it depends on the cards. A yes in words does not press it. Only a reminder for a single time also comes while its card stands unanswered, be it new or moved. A task runs while the application is open. A new one belongs to this conversation and to the character that answers now, unless it follows another task; a change leaves it where it is. If another character is to do it, name that one in `character`: one card is enough.",
  "Nobody is there to confirm anything while it runs, so it reads, writes and reports, but never sends a mail or does anything else that asks the user first. Let it prepare everything up to there, or, where nothing is to be prepared, offer a reminder with all that is needed. Say that you do the last step then on their word.",
  "Only two things can be allowed beforehand. If the task needs a file that the user keeps private, `read` that before you put up the card, or the whole folder where new files come, as with a diary: it then stays open to this conversation. If it needs changes in a folder outside the workspace, run `TOVIX_ASK='FOLDER' ls 'FOLDER'` before you put up the card, and say in its description that the task needs the answer for this whole conversation. That never covers deleting there: where only the last few copies are to stay, let the task write over that many archives in turn.",
].join(" ");

/**
 * Serves an unknown `taskId` as well as an unknown `follows`. It mentions prompt and schedule
 * because an id without a stored task is accepted once both are given.
 */
const NOT_FOUND_HINT = `No task has this id. Take it from ${SCHEDULE_LIST_TOOL}. For a card that the user has not confirmed, nothing is scheduled, so nothing is to be removed; to take it back, use withdraw; to change it, give prompt and schedule as well.`;

/**
 * Sent along with a list of candidates, so that the model can choose without another call.
 */
const CHARACTER_HINT =
  "Give the name of one of these characters, or its entityId where two have the same name. If the user wants the assistant without a character, tell them to ask for the task in a conversation that has none, and remove this one.";

/**
 * Given when `asksUser` is true for new work. A reminder does not get here, which is why it is
 * offered as the way out.
 */
const ASKS_USER_HINT =
  "Nobody could allow it when the task is due, so it would not be done. Leave that step out: let the task prepare everything up to there, such as the file and the text of the mail. Where nothing is to be prepared, offer a reminder with all that is needed. Tell the user that you do the last step then on their word.";

/**
 * Half an hour in milliseconds: 30 * 60,000 = 1,800,000.
 */
const SOON_MS = 30 * 60_000;
const CARD_MAY_BE_LATE =
  "If you have work left that may take until then, tell the user now, before you go on, that the card will come too late, and that the scheduled tasks button under the composer schedules it at once.";

/**
 * Added when a new prompt differs from the stored one and the task's words are not masked. For a
 * masked task LET_THEM_LOOK takes its place, since the model cannot compare words it is not shown.
 */
const KEEP_WHAT_STANDS =
  "The card's prompt would take the place of the one in insteadOf, which the user may have changed by hand. If yours lacks something of it that they have not asked to drop, or has an older value, call this again with it put right.";

/**
 * Goes with `stays`, which holds the title or prompt that the call did not give.
 */
const MAY_BE_OUTDATED =
  "The words in stays go on as they are. If something in them is no longer right, such as a date that has moved, call this again with them put right.";

/** So many show a mistake in the days of a schedule. */
const RUNS_TOLD = 3;
/**
 * Goes with `next`, and so with repeating schedules; a single time has no list of dates to check.
 */
const CHECK_DATES =
  "Its coming dates stand in next. If one that the user expects is missing there, put the schedule right, or tell them that it is over.";
const NO_DATE_LEFT = "No day from now on fits this schedule. Give one that has days.";

/**
 * Which of these two is told depends on whether the call gave a schedule: with one, RUNS_AGAIN,
 * without one, STAYS_PAUSED.
 */
const RUNS_AGAIN = "The task is paused. It runs again once the user confirms the card.";
const STAYS_PAUSED =
  "The task is paused, and stays so unless a card gives its schedule. If the user wants it to run again, call this again with the schedule, also if that is the same.";

/**
 * Added to the list once as soon as one task in it is masked. After a call with `withPrivate` no
 * task is masked, so the note is gone too.
 */
const WORDS_KEPT_PRIVATE =
  `\`${KEPT_PRIVATE_NAME}\` stands for the words of a task that may tell of private files: only its own conversation is told them. ` +
  "Go by the time, ask the user if several may be meant, and change or remove it with a card, which shows them the words. Where the user wants " +
  "to hear or have written what their tasks say, call this again with `withPrivate`: they are asked, and you get the words.";

const NOT_CONFIRMED =
  "The user has not pressed the button of these cards, and what holds until then stands in unanswered. Tell them what is missing, above all where an old task ends and the one that is to follow it was not confirmed.";

/**
 * Tells that a masked task has a condition without telling the condition, so that the model does
 * not promise a run on each date.
 */
const HIDDEN_CONDITION = "not each time, but only in a case that is kept from you";

const LET_THEM_LOOK =
  "The card shows the user the task's words, which are kept from you. Ask them to look whether these still fit.";

/**
 * Keyed by the whole status type, so a status added there fails the type check until it has a
 * wording here. Two statuses share one text, since the model can say no more about either.
 */
const OUTCOMES: Record<ScheduledTaskRun["status"], string> = {
  queued:
    "has not begun: it waits until the work before it in its conversation has ended, which may itself wait for the user's answer to a question or a permission card there, or until other scheduled tasks have ended",
  running: "runs now",
  dispatch_unknown: "cut off, and not repeated; nobody knows how far it came",
  promoted: "cut off, and not repeated; nobody knows how far it came",
  succeeded: "done; if it had anything to tell, that stands in its conversation",
  failed: "failed",
  interrupted: "stopped before its end",
  stalled: "stopped, since no answer came",
};

/**
 * A refusal is returned, not thrown: `error` is a fixed code, `hint` tells the model how to call
 * again.
 */
const refuse = (error: string, hint: string) => ({ ok: false, error, hint });

/** What the calling conversation may know of them. */
export function wordsFor({ knowsPrivate, sessionId, title, prompt }: StoredTask, caller: ToolBrokerContext) {
  // Both parts must hold: the task knows something private and the caller is another conversation.
  // A task's own conversation gets the real words even when `knowsPrivate` is true.
  const isPrivate = knowsPrivate === true && sessionId !== caller.sessionId;
  return isPrivate
    ? { isPrivate, title: KEPT_PRIVATE_NAME, prompt: KEPT_PRIVATE_NAME }
    : { isPrivate, title: textOf(title), prompt: textOf(prompt) };
}

/** The tasks of the one whose turn calls. */
export async function ownTasks(
  readTasks: ReadTasks,
  context: ToolBrokerContext,
  { withPrivate = false } = {},
) {
  // May be missing; the check of ownership below then lets no task through.
  const { principalId } = context;
  // flatMap filters and maps in one pass: an empty array drops the task, a single object stays as
  // one entry.
  return (await readTasks()).flatMap((task) => {
    // A stored schedule that cannot be normalized drops its task here, so it is neither listed nor
    // found by its id. What follows can therefore rely on a schedule being there.
    const schedule = normalizeScheduleSpec(task.schedule);
    // The first part matters for a caller without a principal: it owns nothing, whatever the scope
    // of a task's owner comes out as.
    const isOwn = Boolean(principalId) && ownerScopeFromPrincipal(task.ownerPrincipal) === principalId;
    if (!isOwn || !schedule) return [];
    const { id, reminds, nextRunAt, sessionId, hasConversation, conversation, character, lastRun } = task;
    // Permission works by overriding `knowsPrivate` on a copy, so that wordsFor reports the task
    // as not private. The condition and the conversation's title below follow the same flag and
    // are shown along with the words.
    const words = wordsFor({ ...task, ...(withPrivate && { knowsPrivate: false }) }, context);
    // The condition of a schedule is words as well, so masking has to strip it too;
    // `hasHiddenCondition` keeps the bare fact that there was one. A task counts as on unless
    // `enabled` is exactly false.
    return {
      ...{ taskId: textOf(id), ...words, schedule: words.isPrivate ? withoutCondition(schedule) : schedule },
      hasHiddenCondition: words.isPrivate && schedule.onlyIf !== undefined,
      reminds: reminds === true,
      ...{ isOn: task.enabled !== false, nextRunAt: textOf(nextRunAt), sessionId, hasConversation },
      ...{ conversation: words.isPrivate ? undefined : conversation, character, lastRun },
    };
  });
}

/**
 * Derived from ownTasks, so the helpers below accept tasks that have been through its filter and
 * masking, and follow its shape when that changes.
 */
type OwnTask = Awaited<ReturnType<typeof ownTasks>>[number];

/** What others than the calling conversation have offered may tell of something private, and so has no words. */
async function openCardsOf(readOpenCards: ReadOpenCards, { principalId, sessionId }: ToolBrokerContext) {
  // Same rule of ownership as in ownTasks: without a principal no card passes.
  return (await readOpenCards())
    .filter(({ ownerPrincipal }) => principalId && ownerScopeFromPrincipal(ownerPrincipal) === principalId)
    .map(({ taskId, card, ...place }) => {
      // `change` decides the kind: absent is "create", with `removes` it is "remove", otherwise
      // "change".
      const { change, draft } = card;
      // From another conversation the title is left out and the condition is stripped from the
      // schedule, so the time can still be told.
      const isHere = place.sessionId === sessionId;
      return {
        taskId,
        wouldDo: change?.removes ? "remove" : change ? "change" : "create",
        ...(isHere && !change?.isPrivate && { title: draft.title }),
        when: describeScheduleToModel(isHere ? draft.schedule : withoutCondition(draft.schedule)),
        unanswered: tellUnanswered(card),
        conversation: isHere ? "this one" : place.conversation || "another one",
      };
    });
}

export const scheduleTools = (
  readTasks: ReadTasks,
  readOpenCards: ReadOpenCards = async () => [],
  readCharacters: ReadCharacters = async () => [],
) => [
  brokerTool({
    name: SCHEDULE_LIST_TOOL,
    group: "schedules",
    description:
      "List the user's scheduled tasks and reminders, with the taskId that a change needs, the character that does each, and how the last run of each ended or what it waits for, and with the cards that the user has not confirmed.",
    inputSchema: {
      withPrivate: z.boolean().optional().describe("after an answer whose note says so"),
    },
    // The user has allowed each such call.
    async handler({ withPrivate = false }, context) {
      const tasks = await ownTasks(readTasks, context, { withPrivate });
      // `withPrivate` does not reach the cards: those of other conversations stay without words
      // even when the user has allowed the words of the tasks.
      const cards = await openCardsOf(readOpenCards, context);
      return {
        ok: true,
        now: localTimeOf(Date.now()),
        tasks: tasks.map((task) => {
          const { taskId, title, prompt, reminds, schedule, nextRunAt, sessionId, conversation } = task;
          const { character } = task;
          // Worked out once, since the next run is told for the state "on" alone. A paused task
          // may still have a stored `nextRunAt`, which would promise a run that does not come.
          const state = stateOf(task);
          return {
            ...{ taskId, title, prompt, reminds, schedule, when: describeScheduleToModel(schedule), state },
            ...(state === "on" && nextRunAt && { nextRun: localTimeOf(Date.parse(nextRunAt)) }),
            ...(task.hasHiddenCondition && { condition: HIDDEN_CONDITION }),
            lastRun: describeRun(task),
            ...(character && { character }),
            runsInThisConversation: sessionId === context.sessionId,
            ...(conversation && sessionId !== context.sessionId && { conversation }),
          };
        }),
        ...(cards.length > 0 && { notConfirmed: { cards, note: NOT_CONFIRMED } }),
        ...(tasks.some(({ isPrivate }) => isPrivate) && { note: WORDS_KEPT_PRIVATE }),
      };
    },
  }),
  brokerTool({
    name: SCHEDULE_CARD_TOOL,
    group: "schedules",
    description: CARD_DESCRIPTION,
    inputSchema: {
      title: z.string().max(80).optional().describe("short, in the user's language"),
      prompt: z
        .string()
        .max(4000)
        .optional()
        .describe(
          `what is asked of you when it is due, worded as the user would ask it, since it stands in the conversation as their message; complete without this conversation and without the time, since another character may have to do it; for a reminder, what to remind of. ${ASK_FOR_SILENCE}`,
        ),
      reminds: z
        .boolean()
        .optional()
        .describe(
          "true for a reminder: when it is due, you only tell the user, who does it themselves. The card then says so. false when you are to look up, write or do anything for them",
        ),
      asksUser: z
        .boolean()
        .optional()
        .describe(
          "needed with a prompt that is no reminder: whether doing it would send a mail or a message to somebody, pay, book, publish, or anything else that asks the user first",
        ),
      schedule: z
        .looseObject({ type: z.string() })
        .optional()
        .describe(
          `one of:\n${SCHEDULE_SHAPES}\nThat of a change takes the place of all former days and times, so repeat those that stay. The former "onlyIf" stays unless you give another; an empty one removes it. A paused task runs again with it: to resume one, repeat its schedule.`,
        ),
      taskId: z
        .string()
        .optional()
        .describe(
          `of ${SCHEDULE_LIST_TOOL}: give only what the user wants changed. All else stays as it is, or as an open card of this task has it, whose place the new one takes. Or of the open card of a new task: the new card takes its place, so give title, prompt and schedule again`,
        ),
      follows: z
        .string()
        .optional()
        .describe(
          "for a new task that goes on from another, as with another time from some day on: the taskId of that one. The same character then does it, in the same conversation",
        ),
      character: z
        .string()
        .optional()
        .describe(
          "the name of the character that is to do it, where the user wants another one than now. With taskId it takes the task over, in the same conversation",
        ),
      remove: z.boolean().optional().describe("removes the task of taskId"),
      withdraw: z
        .boolean()
        .optional()
        .describe("takes back the card of taskId that the user has not pressed; changes no task"),
    },
    // `given` keeps title, prompt, reminds and schedule, the fields that describe the task itself;
    // the others steer what the card does with it.
    async handler({ taskId, follows, character, remove, withdraw, asksUser, ...given }, context) {
      // Comes before any lookup, because a card for a new task has an id that no stored task has.
      // Whether such a card is open is not checked here, so the note speaks conditionally.
      if (withdraw) {
        if (!taskId) return refuse("TASK_ID_MISSING", "Say in taskId which card you mean.");
        const proposal: ScheduleProposal = { taskId, withdraws: true };
        return { ok: true, proposal, note: "If its card was still open, it is closed. No task has changed." };
      }
      // Read when an id has to be resolved, and without `withPrivate`: a private task of another
      // conversation arrives masked, and what is told back about it below has to allow for that.
      const tasks = taskId || follows ? await ownTasks(readTasks, context) : [];
      const task = tasks.find((each) => each.taskId === taskId);
      const former = tasks.find((each) => each.taskId === follows);
      // It may be that of a card which is still open: then the main process puts the new card in its place.
      const isWhole = Boolean(given.prompt?.trim() && given.schedule);
      // An id without a stored task passes only with both prompt and schedule. Removing needs a
      // stored task, so `remove` without a `taskId` is refused here too, as is an unknown
      // `follows`.
      if ((!task && (remove || (taskId && !isWhole))) || (follows && !former))
        return refuse("TASK_NOT_FOUND", NOT_FOUND_HINT);
      // Null stands for two cases, none given and none valid; the check below tells them apart by
      // looking at `given.schedule` again.
      const rhythm = given.schedule ? normalizeScheduleSpec(given.schedule) : null;
      // Where it is to go, the empty condition has to reach the card.
      const schedule = rhythm && { ...rhythm, ...(given.schedule?.onlyIf === "" && { onlyIf: "" }) };
      // A schedule that was given but is invalid is refused even for a change, instead of being
      // silently ignored. Leaving it out is fine when a stored task has one.
      if (!schedule && (given.schedule || !task))
        return refuse("INVALID_SCHEDULE", "Give a schedule in exactly one of the shapes of the description.");
      // Without a new schedule the task's own counts. Changing just the title of a single-time
      // task whose time has passed is therefore refused until a later time is given, while
      // removing it is not.
      const due = schedule ?? task?.schedule;
      // Null means not worked out, an empty list means no date is left; the check below refuses
      // the empty list.
      const next = schedule && schedule.type !== "once" ? nextRunsOf(schedule, task) : null;
      if (!remove && due && (hasPassed(due, Date.now()) || next?.length === 0))
        return refuse(
          "TIME_HAS_PASSED",
          `It is ${localTimeOf(Date.now())}. ${due.type === "once" ? "Give a later time." : NO_DATE_LEFT}`,
        );
      // Blank text becomes an empty string, which the checks below treat as not given, so it
      // cannot wipe out a stored title or prompt.
      const [title, prompt] = [given.title?.trim(), given.prompt?.trim()];
      const { reminds } = given;
      // The kind that will hold counts: the given one, else the task's. A new prompt for an
      // existing reminder is not new work; `reminds: false` on that reminder is, even without a
      // prompt; a new title alone is not.
      const isNewWork = !remove && !(reminds ?? task?.reminds) && (prompt || reminds === false);
      // Undefined is refused apart from true, so the model has to decide and cannot slip past by
      // leaving it out. For new work, just an explicit false goes on.
      if (isNewWork && asksUser === undefined)
        return refuse(
          "ASKS_USER_MISSING",
          "Say in asksUser whether the task would do what asks the user first.",
        );
      if (isNewWork && asksUser) return refuse("TASK_ASKS_USER", ASKS_USER_HINT);
      // Read only when a character is named and the task is not being removed.
      const characters = character && !remove ? await readCharacters(context) : [];
      const named = characters.filter((each) => isCalled(each, character));
      const [doer] = named;
      // Exactly one match goes on. With no match the answer lists all characters, with several
      // just those that match, for instance two of the same name, which the model then tells apart
      // by `entityId`.
      if (character && !remove && (!doer || named.length > 1))
        return {
          ...refuse("CHARACTER_NOT_FOUND", CHARACTER_HINT),
          characters: (doer ? named : characters).map(({ entityId, name }) => ({ entityId, name })),
        };
      const doneBy = doer && { characterId: doer.entityId };
      // Builds the same shape as a card, so the note and the list describe an unanswered card
      // through the same function. The cast holds because a call with neither a valid schedule nor
      // a stored task was refused above.
      const unanswered = tellUnanswered({
        ...(task && { change: { taskId: task.taskId, before: task, ...(remove && { removes: true }) } }),
        draft: { reminds: reminds ?? task?.reminds ?? false, schedule: due as ScheduleSpec },
      });
      // Made here, before any card exists, so that the note can tell the model the id under which
      // to replace the card. A given `taskId` is kept instead, which lets the new card take the
      // place of the open one.
      const newTaskId = taskId ? undefined : `sched_${randomUUID()}`;
      const insteadOf = task && !remove ? whatGoes(task, { title, prompt, reminds, schedule }) : {};
      // Left empty for a masked task: its title and prompt are placeholders here, and telling
      // those as the words that stay would mislead.
      const stays = task && !remove && !task.isPrivate ? whatStays(task, { title, prompt }) : {};
      let proposal: ScheduleProposal;
      // A change carries the fields that were given and nothing else; an absent field means it
      // stays. The kind of task is tested against undefined, since `reminds: false` is a real
      // change.
      if (task)
        proposal = {
          taskId: task.taskId,
          ...(remove && { removes: true }),
          ...doneBy,
          ...(title && { title }),
          ...(prompt && { prompt }),
          ...(reminds !== undefined && { reminds }),
          ...(schedule && { schedule }),
        };
      else if (prompt && schedule)
        proposal = {
          ...(taskId ? { taskId } : { newTaskId }),
          ...(former && { follows: former.taskId }),
          ...doneBy,
          ...{ title: title || prompt.slice(0, 48), prompt, schedule },
          ...(reminds !== undefined && { reminds }),
        };
      else return refuse("PROMPT_MISSING", "Say in prompt what is to be done.");
      // Optional parts are spread in only where they apply, so the model is not told of empty
      // lists or of dates that were not worked out. The note puts the id first among its
      // instructions, then adds one hint for each thing to check.
      return {
        ok: true,
        proposal,
        ...(task && !task.isPrivate && { task: { title: task.title, reminds: task.reminds } }),
        ...(doer && { character: doer.name }),
        ...(schedule && { when: describeScheduleToModel(schedule) }),
        ...(next && { next }),
        ...(Object.keys(insteadOf).length > 0 && { insteadOf }),
        ...(Object.keys(stays).length > 0 && { stays }),
        ...(task &&
          !remove &&
          stateOf(task) === "paused" && { paused: schedule ? RUNS_AGAIN : STAYS_PAUSED }),
        ...(schedule && schedule.onlyIf === undefined && task?.schedule.onlyIf && { condition: "stays" }),
        note: `The card follows your answer. ${unanswered} Its taskId is ${taskId ?? newTaskId}: if something about it changes before that, give this taskId again, or a second card would stand beside it.${task?.isPrivate ? ` ${LET_THEM_LOOK}` : insteadOf.prompt ? ` ${KEEP_WHAT_STANDS}` : ""}${Object.keys(stays).length > 0 ? ` ${MAY_BE_OUTDATED}` : ""}${next ? ` ${CHECK_DATES}` : ""}${schedule && isDueSoon(schedule) ? ` It is ${localTimeOf(Date.now())}. ${CARD_MAY_BE_LATE}` : ""}`,
      };
    },
  }),
];

/**
 * An exact `entityId` matches, which is the way to pick one of two characters with the same name.
 * Names are compared trimmed and in the form that forSearch gives them.
 */
const isCalled = ({ entityId, name = "" }: { entityId: string; name?: string }, wanted = "") =>
  entityId === wanted || forSearch(name.trim()) === forSearch(wanted.trim());

/** What the card would write over, as it stands now: the agent may know only an older state. */
function whatGoes(
  task: OwnTask,
  given: { [Field in "title" | "prompt" | "reminds" | "schedule"]: OwnTask[Field] | null | undefined },
) {
  // Null, undefined and the empty string count as not given, but false does not: `reminds: false`
  // on a reminder is new. Schedules are objects, so they need the deep comparison; by identity, an
  // equal one would look changed.
  const isNew = (field: keyof typeof given) =>
    (given[field] ?? "") !== "" && !isDeepStrictEqual(given[field], task[field]);
  // The values are the old ones, from the task. If the prompt alone changes, the result has just
  // `prompt` with the stored text; if nothing differs, it is empty and the handler leaves out
  // `insteadOf`.
  return {
    ...(isNew("title") && { title: task.title }),
    ...(isNew("prompt") && { prompt: task.prompt }),
    ...(isNew("reminds") && { reminds: task.reminds }),
    ...(isNew("schedule") && { when: describeScheduleToModel(task.schedule) }),
  };
}

/** The words with which the task goes on: whoever moves it may have moved what they tell of. */
const whatStays = (task: OwnTask, given: { [Field in "title" | "prompt"]: string | undefined }) => ({
  ...(!given.title && { title: task.title }),
  ...(!given.prompt && { prompt: task.prompt }),
});

/** The first as the card shows it. */
function nextRunsOf(schedule: ScheduleSpec, task: OwnTask | undefined): string[] {
  const runs: string[] = [];
  // The first date takes the existing task into account; for a new one, an object with just the
  // schedule stands in.
  let at = nextRunOfChanged(schedule, task ?? { schedule }, Date.now());
  // Each further date is computed from the one before. The loop ends after three or when no date
  // follows, so a schedule with two dates left gives two, and one with none gives an empty list,
  // which the handler refuses.
  for (; at && runs.length < RUNS_TOLD; at = computeNextRunAt(schedule, Date.parse(at)))
    runs.push(localTimeOf(Date.parse(at)));
  return runs;
}

/**
 * Asks whether the schedule will have passed half an hour from now: at 14:00, a single time of
 * 14:20 is soon, one of 14:45 is not.
 */
const isDueSoon = (schedule: ScheduleSpec) => hasPassed(schedule, Date.now() + SOON_MS);

/** Without it nobody could say why nothing came. */
function describeRun({ lastRun }: OwnTask) {
  if (!lastRun) return "none";
  const { manual, queuedAt, scheduledFor, status, error } = lastRun;
  // A run started by hand is told by when it was queued, since its planned time may be another.
  // Without a queuing time the planned one is used.
  const dueAt = localTimeOf(Date.parse((manual && queuedAt) || scheduledFor));
  return { dueAt, outcome: OUTCOMES[status], ...(error && { error }) };
}

/**
 * The order of the checks matters: being over outranks a missing conversation, and both outrank
 * being paused. The handler compares the result with "on" and "paused", so those two words must
 * stay as they are.
 */
function stateOf({ schedule, isOn, nextRunAt, hasConversation, lastRun }: OwnTask): string {
  // A single time is judged by the clock, even if the task is switched off. A repeating task is
  // over when it is on but has no next run; switched off, a missing next run says nothing, and it
  // ends up as "paused". With its last run still queued or running, the task is "due", not "over".
  if (schedule.type === "once" ? Date.parse(schedule.at) < Date.now() : isOn && !nextRunAt)
    return lastRun?.status === "queued" || lastRun?.status === "running" ? "due" : "over";
  // Reached by tasks that still have a time ahead or are switched off, so the model hears why
  // nothing would come and how a card mends it.
  if (!hasConversation)
    return "does not run, since its conversation was removed or deleted: changed by a card, it runs in this one";
  return isOn ? "on" : "paused";
}
