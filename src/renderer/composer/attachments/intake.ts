import type { StagedFile, StagedFiles } from "../../../shared/channels/index.ts";
import type { Attachment } from "../../../shared/records/index.ts";
import { errorMessage } from "../../../shared/values/index.ts";
import { client, fileErrorMessage, showToast, store, t } from "../../base/index.ts";
import type { PendingAttachment } from "../../content/index.ts";
import type { ComposerDrafts } from "../drafts.ts";
import type { ComposerPage } from "../surroundings.ts";

/** A file that is being copied and looked at. */
export interface Arrival {
  readonly name: string;
  readonly sessionId: string | null;
}

/**
 * Takes files in for the next message of a conversation. They stay with it when the person moves on meanwhile, and
 * a message that is sent meanwhile waits for them.
 */
export interface FileIntake {
  readonly arrivals: readonly Arrival[];
  /**
   * Lets messages of the conversation on screen wait for work that decides what belongs to them. Right after "New" that
   * is the new one.
   */
  hold(work: (sessionId: string | null) => Promise<unknown>): Promise<void>;
  isBusy(sessionId: string | null): boolean;
  /** Resolves once nothing is on its way to this conversation. */
  settled(sessionId: string): Promise<void>;
  /** Opens the system's dialog. */
  pickFiles(): Promise<void>;
  /** Files of a drop or a paste, one after the other. */
  attachFiles(sessionId: string | null, files: readonly File[]): Promise<void>;
  /** The files that the latest paste carried or named. Answers how many were taken. */
  attachClipboardFiles(sessionId: string | null): Promise<number>;
  /** Files that went with an earlier message, as they are now. */
  attachAgain(sessionId: string, files: readonly Attachment[]): Promise<void>;
  /** False when it could not be taken; the person was told why. */
  attachBytes(sessionId: string | null, bytes: Uint8Array, name: string): Promise<boolean>;
}

/** The main process takes no more without a path; that much is not even sent. */
const MAX_PATHLESS_FILE_BYTES = 20 * 1024 * 1024;

export function createFileIntake(
  drafts: Pick<ComposerDrafts, "addFiles">,
  page: Pick<ComposerPage, "untilSessionIsShown">,
  onChange: () => void,
): FileIntake {
  /** With the conversation that each work is for; undefined while that one is still on its way. */
  const underWay = new Map<Promise<unknown>, string | null | undefined>();
  const arrivals = new Set<Arrival>();

  const workFor = (sessionId: string | null) =>
    [...underWay].filter(([, owner]) => owner === sessionId || owner === undefined).map(([work]) => work);

  const add = async (sessionId: string | null, files: readonly StagedFile[]): Promise<number> => {
    const complete = await Promise.all(files.map(withPicture));
    if (complete.length > 0) drafts.addFiles(sessionId, complete);
    return complete.length;
  };
  const addAll = (sessionId: string | null, { files, errors }: StagedFiles): Promise<number> => {
    for (const { error, path } of errors) warn(error, path.split(/[\\/]/).findLast(Boolean));
    return add(sessionId, files);
  };
  const attach = async (sessionId: string | null, name: string, stage: Stage): Promise<boolean> => {
    const arrival = { name, sessionId };
    arrivals.add(arrival);
    onChange();
    try {
      const answer = await stage();
      if (answer.ok) await add(sessionId, [answer.file]);
      else warn(answer.error, name);
      return answer.ok;
    } catch (error) {
      // A folder without a path, or a file that is gone.
      warn(errorMessage(error), name);
      return false;
    } finally {
      arrivals.delete(arrival);
      onChange();
    }
  };

  const hold: FileIntake["hold"] = async (work) => {
    const shown = () => store.get("activeSessionId");
    const coming = page.untilSessionIsShown?.();
    const running: Promise<unknown> = coming
      ? coming.then(() => {
          underWay.set(running, shown());
          return work(shown());
        })
      : work(shown());
    underWay.set(running, coming ? undefined : shown());
    onChange();
    try {
      await running;
    } finally {
      underWay.delete(running);
      onChange();
    }
  };

  return {
    get arrivals() {
      return [...arrivals];
    },
    hold,
    isBusy: (sessionId) => workFor(sessionId).length > 0,
    async settled(sessionId) {
      for (let work = workFor(sessionId); work.length > 0; work = workFor(sessionId))
        await Promise.allSettled(work);
    },
    pickFiles() {
      const picked = client.pickFiles();
      return hold(async (sessionId) => {
        const answer = await picked;
        if (answer.ok) await addAll(sessionId, answer);
        else if (!answer.canceled) warn(answer.error);
      });
    },
    async attachFiles(sessionId, files) {
      for (const file of files) {
        const name = file.name || `pasted-${Date.now()}`;
        await attach(sessionId, name, () => stageFile(file, name));
      }
    },
    async attachClipboardFiles(sessionId) {
      const answer = await client.pasteClipboardFiles();
      if (!answer.ok) {
        warn(answer.error);
        return 0;
      }
      const count = await addAll(sessionId, answer);
      if (count > 0) showToast(t("toast.clipboardFilesAttached", { count }), "info");
      return count;
    },
    async attachAgain(sessionId, files) {
      for (const { name, path, sourcePath } of files) {
        const place = sourcePath || path;
        if (place) await attach(sessionId, name || place, () => client.stageFile(place, name));
      }
    },
    attachBytes: (sessionId, bytes, name) => attach(sessionId, name, () => client.pasteFile(bytes, name)),
  };
}

type Stage = () => ReturnType<typeof client.stageFile>;

async function stageFile(file: File, name: string): ReturnType<Stage> {
  const path = await client.getPathForFile(file);
  if (path) return client.stageFile(path, name);
  if (file.size > MAX_PATHLESS_FILE_BYTES) return { ok: false, error: "FILE_TOO_LARGE" };
  return client.pasteFile(await file.arrayBuffer(), name);
}

function warn(error: string, name?: string): void {
  showToast(fileErrorMessage(error, name), "warning");
}

/** A picture gets its thumbnail and its size. It goes without them when they cannot be read. */
async function withPicture(file: StagedFile): Promise<PendingAttachment> {
  if (!file.isImage || !file.path) return file;
  const [thumbnail, dimensions] = await Promise.all([
    client.getFileThumbnail(file.path),
    client.getImageDimensions(file.path),
  ]);
  const { width = 0, height = 0 } = dimensions.ok ? dimensions : {};
  return {
    ...file,
    ...(thumbnail.ok && thumbnail.dataUrl && { thumbnail: thumbnail.dataUrl }),
    ...(width > 0 && { dimensions: { width, height } }),
  };
}
