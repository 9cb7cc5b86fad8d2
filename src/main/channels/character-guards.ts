import type { Refusal } from "../../shared/channels/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, textOf } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { errorCode, errorMessage, getLogger } from "../base/index.ts";
import type { CharacterWorlds } from "../character-worlds/index.ts";

const MAX_PAYLOAD_BYTES = 16 * 1024;
const MAX_ID_LENGTH = 128;
const UNAVAILABLE = "CHARACTER_WORLDS_UNAVAILABLE";

const CARD_TOO_LARGE_CODES = [
  "CHARACTER_DATA_TOO_LARGE",
  "IMPORT_SOURCE_TOO_LARGE",
  "IMPORT_WORKER_RESULT_TOO_LARGE",
];
const DOMAIN_CODE = /^(?=[A-Z0-9_]{2,72}$)(CHARACTER|IMPORT|EXPORT|CARD|PNG|WORLD_BOOK|PERSONA)_/;
const DOMAIN_CODES_EXTRA = ["NOT_A_CHARACTER_CARD", "OWNER_SCOPE_UNAVAILABLE"];

export interface CharacterChannelContext {
  readonly shell: { readonly channels: Pick<ShellChannels, "handle"> };
  /** Loads the area at the first call. Null when it could not be built. */
  characterWorlds(): Promise<CharacterWorlds | null>;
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
): { with(handler: (payload: LooseRecord) => Answer | Promise<Answer>): void } {
  return {
    with(handler) {
      shell.channels.handle(channel, async (payload) => {
        try {
          return await handler(boundedPayload(payload) ?? refuse("INVALID_INPUT"));
        } catch (error) {
          if (error instanceof Refused) return { ok: false, error: error.message } satisfies Refusal;
          const refusal = mapDomainError(error);
          if (refusal.error === UNAVAILABLE)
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

/** For what brings a character in or selects one. What is stored stays readable while the feature is off. */
export function assertSelectionAllowed(area: Pick<CharacterWorlds, "policy">): void {
  if (!area.policy().enabled) refuse(UNAVAILABLE);
}

export function validId(value: unknown): value is string {
  if (typeof value !== "string" || value === "" || value.length > MAX_ID_LENGTH) return false;
  return ![...value].some((character) => character < " " || "\x7f/\\".includes(character));
}

export const idOf = (value: unknown): string => (validId(value) ? value : refuse("INVALID_INPUT"));

function boundedPayload(payload: unknown): LooseRecord | null {
  if (payload === null || payload === undefined) return {};
  try {
    return isPlainRecord(payload) && Buffer.byteLength(JSON.stringify(payload)) <= MAX_PAYLOAD_BYTES
      ? payload
      : null;
  } catch {
    return null;
  }
}

function mapDomainError(error: unknown): Refusal & { currentBinding?: unknown } {
  const code = errorCode(error);
  const { current = null, limit, limitKind } = fieldsOf(error);
  if (code === "CHARACTER_BINDING_CONFLICT") return { ok: false, error: code, currentBinding: current };
  if (CARD_TOO_LARGE_CODES.includes(code)) return { ok: false, error: "CARD_TOO_LARGE" };
  if (!DOMAIN_CODE.test(code) && !DOMAIN_CODES_EXTRA.includes(code)) return { ok: false, error: UNAVAILABLE };
  // An ordinary card can meet a limit, and its user should learn which. The names are ours, not the card's.
  const limitName = textOf(limitKind) || textOf(limit);
  return /^[a-zA-Z]{1,64}$/.test(limitName)
    ? { ok: false, error: code, params: { limit: limitName } }
    : { ok: false, error: code };
}
