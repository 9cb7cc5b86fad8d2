/* More than 3 MiB of files Graph takes only one by one, into a draft, and large ones in parts. The draft is sent once it has them all. */

import { type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { UnconfirmedSendError } from "../mail-error.ts";
import type { Fetch } from "../types.ts";
import { type CallApi, messageUrl, uploadPart } from "./request.ts";

/** What one request may carry of files. */
export const MOST_AT_ONCE = 3 * 1024 * 1024;
/** Graph takes up to 4 MB, but a slow line has to bring it before the server counts as silent. */
const PART_BYTES = 5 * 320 * 1024;
/** For a draft that could not be removed, as while the network is gone. */
const REMOVE_AGAIN_MS = [10_000, 60_000, 600_000];

export interface GraphFile {
  readonly content: Buffer<ArrayBuffer>;
  readonly fields: LooseRecord;
}

export const inRequest = ({ content, fields }: GraphFile): LooseRecord => ({
  "@odata.type": "#microsoft.graph.fileAttachment",
  ...fields,
  contentBytes: content.toString("base64"),
});

interface Draft {
  readonly message: LooseRecord;
  /** By which it is found if nobody has heard how Graph calls it. */
  readonly messageId: string;
  readonly files: readonly GraphFile[];
}

export async function sendAsDraft(
  messages: string,
  { message, messageId, files }: Draft,
  { call, fetch }: { readonly call: CallApi; readonly fetch: Fetch },
): Promise<void> {
  let draft = "";
  let isComplete = false;
  const remove = async () => {
    try {
      draft ||= await findDraft(messages, messageId, call);
      if (draft) await call(draft, undefined, "DELETE");
      return true;
    } catch (error) {
      getLogger("mail").warn("the draft of a mail was not removed: %s", errorMessage(error));
      return false;
    }
  };
  try {
    const { id } = await call(messages, { ...message, internetMessageId: messageId });
    draft = messageUrl(messages, { id: textOf(id) });
    for (const file of files) await attach(draft, file, { call, fetch });
    isComplete = true;
    await call(`${draft}/send`, undefined, "POST");
  } catch (error) {
    // Nothing was made.
    if (!draft && !(error instanceof UnconfirmedSendError)) throw error;
    const reason = errorMessage(error);
    if (isComplete && error instanceof UnconfirmedSendError)
      throw new UnconfirmedSendError(`${reason}. While it lies in the folder Drafts, it has not gone out`);
    if (await remove()) throw new Error(reason);
    removeLater(remove, REMOVE_AGAIN_MS);
    throw new Error(
      `${reason}. It was not sent, but its unfinished draft may still lie in the folder Drafts`,
    );
  }
}

async function findDraft(messages: string, messageId: string, call: CallApi): Promise<string> {
  const query = new URLSearchParams({ $filter: `internetMessageId eq '${messageId}'`, $select: "id" });
  const [found] = recordsOf((await call(`${messages}?${query}`)).value);
  return found ? messageUrl(messages, { id: textOf(found.id) }) : "";
}

function removeLater(remove: () => Promise<boolean>, [pauseMs, ...more]: readonly number[]): void {
  if (pauseMs === undefined) return;
  const timer = setTimeout(async () => {
    if (!(await remove())) removeLater(remove, more);
  }, pauseMs);
  timer.unref();
}

async function attach(
  draft: string,
  file: GraphFile,
  { call, fetch }: { readonly call: CallApi; readonly fetch: Fetch },
): Promise<void> {
  const { content, fields } = file;
  const size = content.length;
  // Graph opens no upload for a small one.
  if (size <= MOST_AT_ONCE) {
    await call(`${draft}/attachments`, inRequest(file));
    return;
  }
  const AttachmentItem = { attachmentType: "file", ...fields, size };
  const { uploadUrl } = await call(`${draft}/attachments/createUploadSession`, { AttachmentItem });
  for (let start = 0; start < size; start += PART_BYTES)
    await uploadPart(fetch, textOf(uploadUrl), {
      part: content.subarray(start, start + PART_BYTES),
      ...{ start, size },
    });
}
