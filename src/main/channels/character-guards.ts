import type { Refusal } from "../../shared/channels/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, textOf } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { errorCode, errorMessage, getLogger, storageFailureOf } from "../base/index.ts";
import { isDomainCode } from "../character-worlds/drafts/index.ts";
import type { CharacterWorlds } from "../character-worlds/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { isWholeNumber } from "../store/index.ts";

const MAX_PAYLOAD_BYTES = 16 * 1024;
const MAX_ID_LENGTH = 128;
const UNAVAILABLE = "CHARACTER_WORLDS_UNAVAILABLE";

const CARD_TOO_LARGE_CODES = [
  "CHARACTER_DATA_TOO_LARGE",
  "IMPORT_SOURCE_TOO_LARGE",
  "IMPORT_WORKER_RESULT_TOO_LARGE",
];
const DOMAIN_CODES_EXTRA = ["NOT_A_CHARACTER_CARD", "OWNER_SCOPE_UNAVAILABLE"];

export interface CharacterChannelContext {
  readonly shell: { readonly channels: Pick<ShellChannels, "handle"> };
  /** Loads the area at the first call. Null when it could not be built. */
  characterWorlds(): Promise<CharacterWorlds | null>;
}

export interface CharacterConversationContext extends CharacterChannelContext {
  readonly sessions: {
    readonly turns: Pick<SessionManager["turns"], "resolveTurnOwnerScope" | "hasNeverHadCharacter">;
  };
}

/** A check of the channel itself has failed. Its code reaches the page as it is. */
class Refused extends Error {}

export function refuse(code: string): never {
  throw new Refused(code);
}

/**
 * Serves one character channel. The payload is a bounded record, and a failure crosses as a code alone: messages
 * and details may hold a path or text of a card. The sender needs no check here, since the shell's connection
 * admits only the application's own page.
 */
export function serveGuarded<Answer>(
  { shell }: Pick<CharacterChannelContext, "shell">,
  { channel }: { readonly channel: string; readonly answer?: Answer },
  maxPayloadBytes = MAX_PAYLOAD_BYTES,
): { with(handler: (payload: LooseRecord) => Answer | Promise<Answer>): void } {
  return {
    with(handler) {
      shell.channels.handle(channel, async (payload) => {
        try {
          return await handler(boundedPayload(payload, maxPayloadBytes) ?? refuse("INVALID_INPUT"));
        } catch (error) {
          if (error instanceof Refused) return { ok: false, error: error.message } satisfies Refusal;
          const refusal = mapDomainError(error);
          if (refusal.error === UNAVAILABLE || storageFailureOf(error))
            getLogger("character-worlds").warn("%s: %s", channel, errorMessage(error));
          return refusal;
        }
      });
    },
  };
}

export async function areaOf(context: CharacterChannelContext): Promise<CharacterWorlds> {
  return (await context.characterWorlds()) ?? refuse(UNAVAILABLE);
}

/** The owner is never taken from a payload, and is asked anew for each request. */
export async function ownedAreaOf(context: CharacterChannelContext) {
  const area = await areaOf(context);
  return { ...area, ownerScope: area.resolveOwnerScope() || refuse(UNAVAILABLE) };
}

/** The payload's conversation, with the owner that the session manager derives for it. */
export async function resolveSessionAuthority(context: CharacterConversationContext, payload: LooseRecord) {
  const area = await areaOf(context);
  const sessionId = idOf(payload.sessionId);
  const owner = context.sessions.turns.resolveTurnOwnerScope(sessionId);
  return owner.ok ? { area, at: { sessionId, ownerScope: owner.ownerScope } } : refuse(owner.error);
}

/** The page asks about each conversation that it shows. For one like this it is answered without loading the area. */
export function hasNeverHadCharacter(context: CharacterConversationContext, payload: LooseRecord): boolean {
  return context.sessions.turns.hasNeverHadCharacter(idOf(payload.sessionId));
}

/** For what brings a character in or selects one. What is stored stays readable while the feature is off. */
export function assertSelectionAllowed(area: Pick<CharacterWorlds, "policy">): void {
  if (!area.policy().enabled) refuse(UNAVAILABLE);
}

export function validId(value: unknown): value is string {
  if (typeof value !== "string" || value === "" || value.length > MAX_ID_LENGTH) return false;
  return ![...value].some((character) => character < " " || "\x7f/\\".includes(character));
}

export const idOf = (value: unknown): string => (validId(value) ? value : refuse("INVALID_INPUT"));

export function wholeNumberOf(value: unknown, least = 0): number {
  return isWholeNumber(value, least) ? value : refuse("INVALID_INPUT");
}

function boundedPayload(payload: unknown, maxBytes: number): LooseRecord | null {
  if (payload === null || payload === undefined) return {};
  try {
    return isPlainRecord(payload) && Buffer.byteLength(JSON.stringify(payload)) <= maxBytes ? payload : null;
  } catch {
    return null;
  }
}

function mapDomainError(error: unknown): Refusal & { currentBinding?: unknown } {
  const code = errorCode(error);
  const { current = null, limit, limitKind } = fieldsOf(error);
  if (code === "CHARACTER_BINDING_CONFLICT") return { ok: false, error: code, currentBinding: current };
  const storageFailure = code === "EXPORT_DISK_FULL" ? "DISK_FULL" : storageFailureOf(error);
  if (storageFailure) return { ok: false, error: storageFailure };
  if (CARD_TOO_LARGE_CODES.includes(code)) return { ok: false, error: "CARD_TOO_LARGE" };
  if (!isDomainCode(code) && !DOMAIN_CODES_EXTRA.includes(code)) return { ok: false, error: UNAVAILABLE };
  // An ordinary card can meet a limit, and its user should learn which. The names are ours, not the card's.
  const limitName = textOf(limitKind) || textOf(limit);
  return /^[a-zA-Z]{1,64}$/.test(limitName)
    ? { ok: false, error: code, params: { limit: limitName } }
    : { ok: false, error: code };
}
