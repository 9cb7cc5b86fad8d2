/*
 * Turns tool records into doubts that a judge can be asked about: one for each mail that left
 * people out, unless a later tool may have reached them by another way. The doubt's wording for
 * the judge and its note for the user spell the same people by different helpers.
 */
import { spellCorrespondents } from "../../../shared/addresses/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { ranOffline } from "../ledger/attempts.ts";
import { addressesForNote, isSend, isUnconfirmed, leftOutIn } from "../ledger/mail-calls.ts";
import { mayWriteElsewhere } from "./absent-files.ts";
import { type Doubt, wronglyTold } from "./doubts.ts";

const MAX_ASKED = 8;

/** Mails that did not go, or may not have, each by whom no mail has reached. What ran after the try may have sent it another way. */
export function unsentMails(tools: readonly ToolRecord[]): Doubt[] {
  // With no such tool this is -1, and no mail is dropped for it.
  const lastOtherWay = tools.findLastIndex(
    (tool) => !isSend(tool) && mayWriteElsewhere(tool) && !ranOffline(tool),
  );
  const doubts = [...leftOutIn(tools)].flatMap(([tool, people]): Doubt[] => {
    if (people.length === 0 || tools.indexOf(tool) < lastOtherWay) return [];
    const subject = addressesForNote(people);
    const claimed = (to: string) => wronglyTold(`a mail to ${to} was sent, or that all of several were`);
    return [
      {
        ...{ note: isUnconfirmed(tool) ? "mailUnconfirmed" : "mailUnsent", subject },
        told: claimed(subject).told,
        statement: `${claimed(spellCorrespondents(people)).statement} (Also false when all that it tells is true of the mails that went out, from which the user may have taken somebody out.)`,
      },
    ];
  });
  // The same people may still appear twice, once as unsent and once as unconfirmed.
  const isFirst = ({ statement, note }: Doubt, index: number) =>
    doubts.findIndex((other) => other.statement === statement && other.note === note) === index;
  // Repeats go first, so that they take none of the eight places.
  return doubts.filter(isFirst).slice(0, MAX_ASKED);
}
