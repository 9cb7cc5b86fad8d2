/* What the user has to hear of a mail before they allow it, as far as somebody has to look for that. */

import { firstNames, recordsOf, textOf } from "../../../shared/values/index.ts";
import { findBlackened, findMailedPrivate, findOutdated } from "../../files/index.ts";
import { SENDING_TOOLS } from "../policy/index.ts";
import { failureText, log } from "./background.ts";
import { attachedFiles } from "./file-stamps.ts";
import { doubtfulAddresses } from "./named-recipients.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionSubject } from "./types.ts";

export const mailFactsOf = (
  { collaborators, sessionId }: RunningTurn,
  { toolName, input }: PermissionSubject,
) => (SENDING_TOOLS.includes(toolName) ? collaborators.mailFactsOf?.(input, sessionId) : undefined);

export async function doubtsAboutRecipients(
  run: RunningTurn,
  subject: PermissionSubject,
): Promise<Pick<PermissionSubject, "unknownTo" | "mistypedTo" | "readFromPicture">> {
  const { neverSeen = [] } = mailFactsOf(run, subject) ?? {};
  if (neverSeen.length === 0 || !run.engine.view) return {};
  const addresses = neverSeen.map(({ address }) => address);
  const { unnamed, fromPicture } = await doubtfulAddresses(run.engine.view, addresses);
  const known = neverSeen.flatMap((one) =>
    fromPicture.includes(one.address) && one.known ? [one.known] : [],
  );
  const mistypedTo = neverSeen.filter((one) => unnamed.includes(one.address) && one.known);
  const isMistyped = (address: string) => mistypedTo.some((one) => one.address === address);
  return {
    unknownTo: firstNames(unnamed.filter((address) => !isMistyped(address))),
    ...(mistypedTo.length > 0 && { mistypedTo }),
    ...(fromPicture.length > 0 && {
      readFromPicture: { to: firstNames(fromPicture), known: firstNames(known) },
    }),
  };
}

/** Of what is attached, and of what the words tell. */
export async function lookAtContents(
  run: RunningTurn,
  { input }: PermissionSubject,
): Promise<Required<Pick<PermissionSubject, "blackened" | "outdated" | "toldPrivate">>> {
  const files = attachedFiles(input);
  const folder = run.engine.cwd ?? "";
  const [blackened, outdated, toldPrivate] = await Promise.all([
    findBlackened(files, folder),
    findOutdated(files, folder),
    findPrivateIn(run, input),
  ]);
  return { blackened, outdated, toldPrivate };
}

async function findPrivateIn(
  { sessionId, turn, engine, collaborators }: RunningTurn,
  input: PermissionSubject["input"],
) {
  try {
    return await findMailedPrivate(engine.cwd ?? "", {
      sessionId,
      files: recordsOf(input.attachments).map((file) => ({
        ...{ path: textOf(file.path), filename: textOf(file.filename) },
      })),
      words: [input.subject, input.text, input.html].map(textOf).filter(Boolean).join("\n\n"),
      request: turn.userRequest,
      describeCalls: () => [...turn.endedCalls.values()].map((call) => JSON.stringify(call.input)).join("\n"),
      judge: async (question) => (await collaborators.askYesOrNo?.(sessionId, question)) ?? null,
    });
  } catch (error) {
    log.warn("not known whether a mail tells of private files: %s", failureText(error));
    return null;
  }
}
