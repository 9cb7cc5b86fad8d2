import { refusalIn } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { escapeRegExp, fieldsOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { SENDING_TOOLS } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { nextCursor } from "./engine-history.ts";

const PAGE_SIZE = 50;
/** The user waits for the card. */
const LONGEST_LOOK_MS = 3000;

/**
 * Those of the addresses that stand in nothing that the user has written and no tool has read in the conversation, so that the
 * model can have made them up. None where that can't be found out.
 */
export async function namedByNobody(
  view: EngineSessionView,
  addresses: readonly string[],
): Promise<readonly string[]> {
  const looking = lookForNames(view, addresses).catch((error): string[] => {
    log.warn("recipients of a mail not looked for: %s", failureText(error));
    return [];
  });
  return withinTime(looking, LONGEST_LOOK_MS, () => []);
}

async function lookForNames(view: EngineSessionView, addresses: readonly string[]): Promise<string[]> {
  let unnamed = [...addresses];
  let before: string | null = null;
  do {
    const page = await view.messages({ limit: PAGE_SIZE, ...(before && { before }) });
    const texts = recordsOf(page.data).flatMap(textsOf);
    unnamed = unnamed.filter((address) => !texts.some(finderOf(address)));
    before = nextCursor(page);
  } while (before && unnamed.length > 0);
  return unnamed;
}

/** Without the model's own words, and without a failed call's, which repeats them. */
function textsOf({ info, parts }: Record<string, unknown>): string[] {
  const isUsers = fieldsOf(info).role === "user";
  return recordsOf(parts).flatMap((part) => {
    if (part.type === "text") return isUsers ? [textOf(part.text)] : [];
    const { output, error } = fieldsOf(part.state);
    // The user may have named the right address instead of allowing the call.
    const said = refusalIn(textOf(error))?.userAnswer === "words" ? textOf(error) : "";
    return SENDING_TOOLS.includes(textOf(part.tool)) ? [said] : [textOf(output), said];
  });
}

/** Whole, since "nasser@" also ends "al-nasser@". Chinese and Arabic words may touch it. */
function finderOf(address: string): (text: string) => boolean {
  const whole = new RegExp(`(?<![\\w.+-])${escapeRegExp(address)}(?![\\w-]|\\.\\w)`, "i");
  return (text) => whole.test(text);
}
