/*
 * Builds the two broker tools through which the model reads characters and drafts or revises them,
 * over a library that is handed in. Both take the owner from the context, and a context without
 * one hides them. A draft is saved first; only then are the conversations on an earlier version
 * and the user's scheduled tasks looked up, and a failure there is logged without turning the
 * saved draft into an error. What the library throws becomes an answer with a code and a hint for
 * the model's next step, or a bare refusal when the error is not one of the library's own.
 */
import { z } from "zod";
import { hasPassed } from "../../../shared/calendar/index.ts";
import {
  CHARACTER_DRAFT_TOOL,
  CHARACTER_READ_TOOL,
  SCHEDULE_CARD_TOOL,
  SCHEDULE_LIST_TOOL,
} from "../../../shared/turn/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { errorCode, errorMessage, getLogger } from "../../base/index.ts";
import type { DraftRequest, SavedDraft, WantedCard } from "../../character-worlds/authoring/index.ts";
import { isDomainCode } from "../../character-worlds/drafts/index.ts";
import type { ToolBrokerContext } from "./context.ts";
import { brokerTool } from "./definition.ts";
import { ownTasks, type ReadTasks, wordsFor } from "./schedule-tools.ts";

/** What saves and reads throws coded errors. */
export interface CharacterLibrary {
  /**
   * Must reject on failure, not resolve with an error object: the rejection is what gets its
   * repair hint in failureOf.
   */
  save(ownerScope: string, request: DraftRequest): Promise<SavedDraft>;
  /** The open conversations in which the character answers as another version than the saved one. */
  conversationsBehind(
    ownerScope: string,
    saved: SavedDraft,
  ): Promise<readonly { readonly sessionId: string; readonly title: string }[]>;
  /** The titles of the open conversations in which the character answers, the last bound first. */
  conversationsWith(ownerScope: string, entityId: string): Promise<readonly string[]>;
  /** Without an id all of the user's own, each with its beginning. */
  read(
    ownerScope: string,
    wanted?: WantedCard,
  ): Promise<
    readonly {
      /**
       * The list uses it to look up the conversations of each character.
       */
      readonly entityId: string;
      readonly name?: string;
      readonly isArchived?: boolean;
      /**
       * Its mere presence decides the note of the read answer, whatever it holds.
       */
      readonly worldBook?: object;
      /**
       * Missing and empty differ: an empty array is a search that found nothing in the card, a
       * missing one brings no such note.
       */
      readonly passages?: readonly string[];
    }[]
  >;
}

/**
 * Holds for the whole request, because the limits of the schema do not bound it: 32 greetings of
 * 100,000 characters each would pass, and so would unknown keys of whatever size.
 */
const MAX_DRAFT_PAYLOAD_BYTES = 1024 * 1024;
const MAX_MESSAGE_LENGTH = 512;
/**
 * With 25 conversations, 20 are named and the answer adds andMoreConversations: 5.
 */
const MAX_NAMED_CONVERSATIONS = 20;
/** Enough to tell two of one name apart. */
const MAX_NAMED_USES = 5;
/**
 * Carries no message and no hint, so that the cause stands in the log alone.
 */
const UNAVAILABLE = { ok: false, error: "CHARACTER_WORLDS_UNAVAILABLE" };

/**
 * Joined into one text for the model. It names input fields, result fields and error codes as
 * plain words, so no type check notices when one of them is renamed elsewhere.
 */
const DESCRIPTION = [
  `Draft a new character in the user's character library (action=create), or revise one (action=revise with targetReceiptId, or with entityId and expectedBaseRevisionId, both from ${CHARACTER_READ_TOOL}). When the user wants a character changed, revise it; a new one would leave it as it was. A revise changes only the fields that you send and keeps the others. When the user wants it back as it was before, never write that anew: the library keeps every version, and restoredRevisionId brings one back word for word. Any revise, also with an empty canonical, takes an archived character back into the library.`,
  "A character of this library is somebody whom you then speak as. Use this tool only when the user wants that: a character to talk with, to work with or to role-play with. A character of a game, a story, a picture, a page or a program, a character of text, and a role with permissions in some system are ordinary work: do that work, and save nothing here.",
  "To create, infer and design the complete canonical from the user's own words. Never ask the user to fill in canonical fields, and never present a blank form as a finished character.",
  "A character is one consistent design, expressed through the narrative fields: identity and relationship; background and scenario; personality and emotional behaviour; expertise or worldview; goals, values and decision principles; voice and vocabulary; response patterns; boundaries and prohibited behaviour; positive and negative dialogue examples; an opening message; long-term consistency rules.",
  "For romance, sexuality or intimacy, do not infer an age or invent an adult boundary: when adulthood is not explicit, use an explicitly adult, non-explicit framing or ask one focused clarification, and generate no sexual detail.",
  "Before calling, check for contradictions and repair a thin or inconsistent draft. Exact facts, code, paths, numbers, citations, tool inputs and requested formats stay outside the role's style.",
  "After saving, explain the design in ordinary language, invite a short trial conversation, and ask for confirmation before it is put to use. Show no internal ids, field names or tool terms unless asked.",
  "Claim nothing as created, saved or activated unless the tool returns ok:true. On a validation failure, repair and retry. When a decision of the user is missing, ask one focused question through the question tool, never as your final text.",
  "The draft is an inert library revision with agent_draft provenance: it never activates, selects or binds anything. The user reviews and selects it in the character library; approval is human-only. A REVISION_CONFLICT means that the entry has changed meanwhile: retry with its currentRevisionId as expectedBaseRevisionId and only the fields that you mean to change. Results are ids and revision numbers, and where an earlier version goes on answering.",
  "Only kind=character can be saved, and only the fields of the schema take part in answers: write identity, background, expertise, goals and manner of speech into description and personality. When the result names unusedFields, revise their content into those.",
  "The character can be chosen in every workspace, and what it is told to remember holds in that one alone. So what it has to know everywhere stands on its card, and a file that it works with by its whole path.",
  "The user always writes first: firstMessage and alternateGreetings are kept for other programs and never shown here. So write into personality too how the character begins a conversation, and promise the user no greeting.",
].join(" ");

/**
 * Also sent when the conversations could not be read, so its wording must hold without a list
 * beside it.
 */
const STAYS_BEHIND =
  "Conversations that use this character, and the scheduled tasks that run in them, go on with the earlier version until the user presses the button for the newer version, beside the character's name under that conversation. Until then the character is told there what has changed, and takes over facts such as a price, but neither manner nor story. Tell the user which ones these are and how to change them.";

/**
 * Sends the model to the list of tasks, since the answer itself contains no prompt.
 */
const TASKS_KEEP_WORDS = `Scheduled tasks run with the words of their own prompt, which neither this change nor the newer version alters, and which count as the user's. What this change is about may stand there too, be it a fact, such as a price, or what the character does, asks or leaves out. So call ${SCHEDULE_LIST_TOOL} now. Where a prompt still has it the old way, name the task to the user, and put up a card with ${SCHEDULE_CARD_TOOL} that offers the corrected prompt.`;

/**
 * Goes with a read answer in which a card has a world book, also when a search found the entries.
 */
const BOOK_IS_LOOKED_UP =
  "The world book came with the card and is kept, but the character knows of it only what it looks up here. Where the user wants it always known, offer to write what matters of it into the character's description.";

/**
 * Sent when the library marks the saved card as long. The threshold is the library's, not set
 * here.
 */
const CARD_IS_LONG = `The card is longer than what the character has in mind when it answers: it knows the short texts and the beginning of the long one, and looks up the rest with ${CHARACTER_READ_TOOL} when the talk comes to it. So put first what it must always know, such as its manner, its people and its rules, and tell the user that it looks up the rest.`;

/**
 * Only for a search that found neither a passage nor an entry of the world book.
 */
const NOTHING_FOUND =
  "No passage of the card or its world book has any of these words. Try others that it may use, or single names, or read all of it without find.";

/**
 * Keyed by the code of the thrown error. The draft schema accepts persona and worldBook as kinds,
 * so their refusal comes from the library as FEATURE_DISABLED and gets the hint here, instead of
 * failing as a malformed call.
 */
const REPAIR_HINTS: Readonly<Record<string, string>> = {
  CARD_ROOT_INVALID:
    "Use a flat canonical object with a non-empty string name; do not nest the fields under profile, character, or settings.",
  CARD_JSON_INVALID:
    "Use the standard flat canonical fields with strings for narrative fields and arrays only for tags or alternateGreetings.",
  FEATURE_DISABLED:
    "Do not retry: only kind=character can be saved. Write what a world book or persona was to hold into the description of the character that it is for, and tell the user where it stands.",
  INVALID_INPUT: `Call ${CHARACTER_READ_TOOL} to find the character, then revise with its entityId, and with its revisionId as expectedBaseRevisionId.`,
  CHARACTER_REVISION_NOT_FOUND: `Call ${CHARACTER_READ_TOOL} with the entityId for the versions of this character.`,
  CHARACTER_NOT_FOUND: `Call ${CHARACTER_READ_TOOL} for the ids of the user's characters.`,
  CHARACTER_NAME_TAKEN: `If the user means that character, read it with ${CHARACTER_READ_TOOL} and revise it. Only if they want a second one of this name, create it with allowSameName.`,
};
/**
 * For library codes without an entry above, such as CHARACTER_REVISION_CONFLICT, where the
 * currentRevisionId in the answer is the real help.
 */
const DEFAULT_REPAIR_HINT = "Repair only the reported field and retry the native persistence tool.";

/**
 * Counts UTF-16 units, not bytes. Optional, because in a revision a missing field means that the
 * old one stays.
 */
const text = (length: number) => z.string().max(length).optional();
const texts = (count: number, length: number) => z.array(z.string().max(length)).max(count).optional();
/**
 * An empty id is refused, not taken as absent: the read handler tests ids for truth, and would
 * answer an empty one with the list of all characters.
 */
const id = z.string().min(1).max(128).optional();
/**
 * Eight fields share this limit. Filled up with plain ASCII they make 800,000 bytes and fit the
 * limit of the request; with two-byte characters they would not.
 */
const narrative = text(100_000);

/** One flat shape, so that the model invents no nested card format. The library does the real checks. */
const CANONICAL_INPUT_SCHEMA = z.looseObject({
  schemaVersion: z.int().optional(),
  // A revision that had to repeat the name would undo the user's renaming.
  name: z.string().min(1).max(512).optional(),
  description: narrative,
  personality: narrative,
  scenario: narrative,
  firstMessage: narrative,
  exampleDialogue: narrative,
  creatorNotes: narrative,
  systemPrompt: narrative,
  postHistoryInstructions: narrative,
  alternateGreetings: texts(32, 100_000),
  tags: texts(64, 256),
  creator: text(512),
  characterVersion: text(128),
});

/**
 * Follows ownerOf, so a feature that is on but has no owner scope hides the tools as well.
 */
const isAvailable = (context: ToolBrokerContext) => ownerOf(context) !== "";

/** The agent's only way into the character library. */
export const characterTools = (library: CharacterLibrary, readTasks?: ReadTasks) => [
  brokerTool({
    name: CHARACTER_READ_TOOL,
    group: "character-worlds",
    description:
      "List the characters that the user has made or imported, or read the whole card of one, with its world book and the earlier versions that are kept, or only what it tells of something (find). For any wish that names one of them, in whichever conversation it was made: to change it, to have it back as it was, or to write a scene, chapter or text with it.",
    inputSchema: {
      entityId: id.describe("reads this one; without it and revisionId, all are listed"),
      revisionId: id.describe("reads this version; without entityId, that of the character that you play"),
      find: texts(20, 200).describe(
        "names and words: reads only the passages of the card and its world book that have any of them, the best first",
      ),
    },
    isAvailable,
    // An id decides the branch, not find: without entityId and revisionId the result is treated as
    // a list, even when words to find are given.
    async handler({ entityId, revisionId, find }, context) {
      const owner = ownerOf(context);
      // The library puts the last bound conversation first, so the cut keeps the five most
      // recently bound.
      const usesOf = async (id: string) =>
        (await library.conversationsWith(owner, id)).slice(0, MAX_NAMED_USES);
      // One function for both lookups, so that a failure of either ends in failureOf.
      const read = async () => {
        const characters = await library.read(owner, { entityId, revisionId, find });
        // A card asked for by id comes back without answersIn, which saves the lookup of its
        // conversations.
        if (entityId || revisionId) return characters;
        // One lookup for each character, side by side. If one fails, the whole list fails; no
        // character is shown with its uses silently missing.
        return Promise.all(
          characters.map(async (each) => ({ ...each, answersIn: await usesOf(each.entityId) })),
        );
      };
      // Both callbacks belong to one then, so failureOf sees only rejections of read. For a single
      // card the two notes exclude each other, since the second demands that there is no world
      // book.
      return await read().then(
        (characters) => ({
          ok: true,
          characters,
          ...(characters.some(({ worldBook }) => worldBook) && { note: BOOK_IS_LOOKED_UP }),
          ...(characters.some(({ passages, worldBook }) => passages?.length === 0 && !worldBook) && {
            note: NOTHING_FOUND,
          }),
        }),
        failureOf,
      );
    },
  }),
  brokerTool({
    name: CHARACTER_DRAFT_TOOL,
    group: "character-worlds",
    description: DESCRIPTION,
    inputSchema: {
      action: z.enum(["create", "revise"]).describe("create a new draft, or revise an existing entity"),
      kind: z.enum(["character", "persona", "worldBook"]).describe("the library entity kind to draft"),
      canonical: CANONICAL_INPUT_SCHEMA.describe(
        "a flat canonical object; name is required for create; use standard narrative fields such as description, personality, scenario, firstMessage, exampleDialogue, systemPrompt, postHistoryInstructions, tags, and alternateGreetings",
      ),
      entityId: id.describe(
        "for revise: the library entity id; leave it out for the active role, which its revision id names",
      ),
      expectedBaseRevisionId: id.describe(
        "required for revise: the revision id the draft is based on (CAS), such as that of the active role",
      ),
      allowSameName: z
        .boolean()
        .optional()
        .describe("for create: the user wants a second character of a name that is there"),
      restoredRevisionId: id.describe(
        `for revise: the earlier version that comes back, as ${CHARACTER_READ_TOOL} names it; canonical then holds only what is to differ from it, else {}`,
      ),
      targetReceiptId: id.describe("opaque trusted receipt target for a receipt-originated revise request"),
    },
    isAvailable,
    // The order matters: size, save, then the lookups, which need the saved ids to tell which
    // conversations are behind.
    async handler(request, context) {
      // Measured as UTF-8 and before the library is touched, so an oversized request leaves no
      // trace there. A letter such as "ā" counts as two bytes.
      if (Buffer.byteLength(JSON.stringify(request)) > MAX_DRAFT_PAYLOAD_BYTES)
        return {
          ok: false,
          error: "INVALID_INPUT",
          message: `The arguments exceed ${MAX_DRAFT_PAYLOAD_BYTES} bytes`,
        };
      // A failure becomes a plain value here, so the next line has to tell it from a saved draft.
      const saved = await library.save(ownerOf(context), request).catch(failureOf);
      // The key entityId is the mark of success. An error answer must therefore never carry one,
      // or the lookups below would run for a draft that was not saved.
      if (!("entityId" in saved)) return saved;
      const behind = await staysBehind(library, readTasks, saved, context);
      // A creation alters no character that the prompt of a task could already describe, so tasks
      // are read for revisions only.
      const told = request.action === "revise" ? await keptWords(readTasks, context) : {};
      // A spread of false or undefined adds nothing, so lengthNote is absent, not false, for a
      // short card.
      return { ...saved, ...(saved.isLong && { lengthNote: CARD_IS_LONG }), ...behind, ...told };
    },
  }),
];

/** Nothing when the new version is all that is in use. */
async function staysBehind(
  library: CharacterLibrary,
  readTasks: ReadTasks | undefined,
  saved: SavedDraft,
  context: ToolBrokerContext,
) {
  try {
    const behind = await library.conversationsBehind(ownerOf(context), saved);
    // Comes before the tasks are read, which are not needed when no conversation is behind.
    if (behind.length === 0) return {};
    // Without a reader of tasks the conversations are still named, each with an empty list of
    // tasks.
    const tasks = (await readTasks?.()) ?? [];
    // Matches tasks to conversations by session id, not by owner, and takes each title through
    // wordsFor with the context instead of straight from the task.
    const onEarlierVersion = behind.slice(0, MAX_NAMED_CONVERSATIONS).map(({ sessionId, title }) => ({
      conversation: sessionId === context.sessionId ? "this one" : title,
      scheduledTasks: tasks
        .filter((task) => task.sessionId === sessionId)
        .map((task) => wordsFor(task, context).title),
    }));
    // Zero when all are named, and then the field is left out.
    const more = behind.length - onEarlierVersion.length;
    return { onEarlierVersion, ...(more > 0 && { andMoreConversations: more }), note: STAYS_BEHIND };
  } catch (error) {
    // The character is saved all the same, and the note holds for whichever there are.
    getLogger("tool-broker").warn("[character-agent-draft] uses not read: %s", errorMessage(error));
    return { note: STAYS_BEHIND };
  }
}

/** Whether a prompt may hold what has changed, the model knows. The prompts tell much that is no part of the character. */
async function keptWords(readTasks: ReadTasks | undefined, context: ToolBrokerContext) {
  try {
    // Only the user's own tasks count here, unlike in staysBehind, because the note asks for
    // corrections to their prompts.
    const tasks = readTasks ? await ownTasks(readTasks, context) : [];
    // One task is enough, and it need not run in a conversation with this character: its prompt
    // may repeat the changed fact anyway. A task without a conversation, or one whose schedule has
    // passed, does not count.
    const hasComing = tasks.some(
      ({ schedule, hasConversation }) => hasConversation && !hasPassed(schedule, Date.now()),
    );
    return hasComing ? { scheduledTasksNote: TASKS_KEEP_WORDS } : {};
  } catch (error) {
    getLogger("tool-broker").warn("[character-agent-draft] tasks not read: %s", errorMessage(error));
    // Unlike in staysBehind, nothing is said after a failure, since it is then unknown whether a
    // task is still to come.
    return {};
  }
}

/** Empty while the feature is off. This process can read neither the account nor the policy, so the host's word holds. */
export function ownerOf({ characterWorlds }: ToolBrokerContext): string {
  // Read at each call, not once at the start. Only the exact value "0" switches off; with another
  // value, or none, the host decides, and there only the boolean true counts, not the word "true".
  const isOn = process.env.TOVIX_CHARACTER_WORLDS !== "0" && characterWorlds?.enabled === true;
  return isOn ? textOf(characterWorlds.ownerScope) : "";
}

/** Errors of the database and the file system have codes too, and their messages name local paths. */
function failureOf(thrown: unknown) {
  const error = errorCode(thrown);
  // A list of what may pass, not of what is held back: a new code of the library has to satisfy
  // isDomainCode or be added here, otherwise the model learns only that the library is
  // unavailable.
  if (!isDomainCode(error) && error !== "FEATURE_DISABLED" && error !== "INVALID_INPUT") {
    // The full message goes to the log, the one place where the cause can be found afterwards.
    getLogger("tool-broker").warn("[character-agent-draft] unexpected failure: %s", errorMessage(thrown));
    return UNAVAILABLE;
  }
  // Extra fields that some errors carry: namesakes come with a name that is taken, the current
  // revision with a conflict. They spare the model a further read before it tries again.
  const { namesakes } = fieldsOf(thrown);
  const currentRevisionId = textOf(fieldsOf(thrown).currentRevisionId);
  // The two optional fields appear only when the error has them. The message is cut to 512
  // characters, the code and the hint are not.
  return {
    ok: false,
    error,
    message: errorMessage(thrown).slice(0, MAX_MESSAGE_LENGTH),
    repairHint: REPAIR_HINTS[error] ?? DEFAULT_REPAIR_HINT,
    ...(currentRevisionId && { currentRevisionId }),
    ...(namesakes !== undefined && { namesakes }),
  };
}
