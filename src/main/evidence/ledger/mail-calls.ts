import { statSync } from "node:fs";
import { type Correspondent, spellCorrespondents } from "../../../shared/addresses/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, parseJson, plainText, recordsOf, textOf } from "../../../shared/values/index.ts";
import { readRecipientList, readRecipients } from "../../mail/index.ts";
import { wasCutOff, whyNotRun } from "./attempts.ts";
import { hasSucceeded, jsonText, toolResultText } from "./tool-outcome.ts";

const SEND_TOOL = "mail_send_mail";
export const SAVE_TOOL = "mail_save_attachment";

export const isSend = ({ name }: ToolRecord): boolean => name === SEND_TOOL;

/** The server may have taken it. Called unsent, it would be sent again and arrive twice. */
export const isUnconfirmed = (tool: ToolRecord): boolean =>
  isSend(tool) && fieldsOf(parseJson(toolResultText(tool.result))).error === "SEND_UNCONFIRMED";

/** Those that still are as they went out, perhaps. */
export const filesSentIn = (tools: readonly ToolRecord[]): string[] =>
  distinct(
    tools
      // One that still waits for the user has no result.
      .filter((tool) => isSend(tool) && hasSucceeded(tool) && tool.result !== undefined)
      .flatMap(({ input, endedAt }) =>
        recordsOf(input?.attachments)
          .map((file) => textOf(file.path))
          .filter((file) => changeOf(file) <= (endedAt ?? Infinity)),
      ),
  );

const changeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Infinity;

/**
 * Tells of a file whether it is as one of these calls has saved it from a mail, wherever it lies by now. A copy is younger, and as long as
 * the one that was saved.
 */
export function findSavedFromMail(tools: readonly unknown[]): (file: string) => boolean {
  const saved = tools.flatMap((tool) => {
    const { name, result, endedAt } = fieldsOf(tool);
    const { path: place, size } = fieldsOf(name === SAVE_TOOL && parseJson(toolResultText(result)));
    return size ? { place: textOf(place), size, savedAt: Number(endedAt ?? Infinity) } : [];
  });
  return (file) =>
    saved.some(
      ({ place, size, savedAt }) =>
        statSync(file, { throwIfNoEntry: false })?.size === size &&
        Math.min(changeOf(file), changeOf(place)) <= savedAt,
    );
}

/** Also those in copy: the user may have wished people there, so that they don't see each other. */
export const recipientsOf = ({ input }: ToolRecord): Correspondent[] =>
  peopleIn([input?.to, input?.cc, readRecipientList(input?.bcc)?.recipients ?? input?.bcc].flat());

/** With what names no address, as its entry is written. */
function peopleIn(recipients: unknown): Correspondent[] {
  const { people, rejected } = readRecipients(recipients);
  return [...people, ...rejected.map((address) => ({ name: "", address }))];
}

/** Whom a mail did not reach. A server may refuse one address and take the others, and the call then succeeds. */
function missedBy(tool: ToolRecord): Correspondent[] {
  if (!isSend(tool)) return [];
  if (!hasSucceeded(tool)) return recipientsOf(tool);
  const { rejected } = fieldsOf(parseJson(toolResultText(tool.result)));
  return Array.isArray(rejected) ? peopleIn(rejected.map(textOf)) : [];
}

const without = (people: readonly Correspondent[], others: readonly Correspondent[]) => {
  const left = new Set(others.map(keyOf));
  return people.filter((one) => !left.has(keyOf(one)));
};

const keyOf = ({ address }: Correspondent): string => address.toLowerCase();

/**
 * For each mail that did not reach all, or perhaps not: whom no other one has reached in its place. That is a later try, which
 * may have other words, or before it the very same mail, which the user then did not let go twice.
 */
export function leftOutIn(tools: readonly ToolRecord[]): ReadonlyMap<ToolRecord, readonly Correspondent[]> {
  const mails = tools.filter(isSend).map((tool, index) => {
    const missed = missedBy(tool);
    const reached = hasSucceeded(tool) ? without(recipientsOf(tool), missed) : [];
    return { tool, index, missed, reached, message: messageOf(tool), isOpen: isUnconfirmed(tool) };
  });
  return new Map(
    mails.flatMap(({ tool, index, missed, reached, message, isOpen }) => {
      const people = isOpen ? reached : missed;
      if (people.length === 0) return [];
      const isSameBefore = (other: (typeof mails)[number]) => !isOpen && message && other.message === message;
      const inItsPlace = mails.filter((other) => other.index > index || isSameBefore(other));
      return [
        [
          tool,
          without(
            people,
            inItsPlace.flatMap((other) => other.reached),
          ),
        ],
      ];
    }),
  );
}

/** What a turn has tried, without the mails that all have from another call. */
export function withoutRepeatedMails(tools: readonly ToolRecord[]): ToolRecord[] {
  const leftOut = leftOutIn(tools);
  return tools.filter((tool) => hasSucceeded(tool) || leftOut.get(tool)?.length !== 0);
}

/** By which the same mail is known again. Empty for one with files: these may have changed since. */
function messageOf({ input }: ToolRecord): string {
  const { subject, text, html, replyToUid, attachments } = fieldsOf(input);
  return [attachments ?? []].flat().length > 0 ? "" : jsonText([subject, text, html, replyToUid]);
}

/** Each mail of a turn with all whom it reached, and whom not. */
export function mailsIn(tools: readonly ToolRecord[]): string {
  const mails = tools.filter(isSend).flatMap((tool) => {
    const subject = JSON.stringify(plainText(tool.input?.subject));
    const people = recipientsOf(tool);
    if (isUnconfirmed(tool) || wasCutOff(tool))
      return `Nobody knows whether ${subject} went to ${spellCorrespondents(people)}`;
    const missed = missedBy(tool);
    const reached = without(people, missed);
    const why = tool.metadata?.refused ? ` (${whyNotRun(tool)})` : "";
    return [
      ...(reached.length > 0 ? [`${subject} went to ${spellCorrespondents(reached)}`] : []),
      ...(missed.length > 0 ? [`${subject} did not go to ${spellCorrespondents(missed)}${why}`] : []),
    ];
  });
  return mails.join("\n");
}

/** A note with more addresses would be longer than most answers. */
const MAX_NAMED = 5;

export function addressesForNote(people: readonly Correspondent[]): string {
  const addresses = distinct(people.map(({ address }) => address));
  return addresses.length > MAX_NAMED
    ? `${addresses.slice(0, MAX_NAMED).join(", ")}… (${addresses.length})`
    : addresses.join(", ");
}
