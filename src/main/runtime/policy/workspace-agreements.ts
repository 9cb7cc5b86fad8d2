import {
  isPlainRecord,
  type JsonDocument,
  OWNER_ONLY,
  realPathOf,
  recordDocument,
  stableStringify,
} from "../../base/index.ts";
import { escapeLocalPathText } from "../../engine-text/index.ts";
import { findForeignEngineFiles } from "./foreign-engine-files.ts";
import { digestWithImports } from "./foreign-file-digests.ts";

export interface WorkspaceReview {
  /**
   * The engine may start only when the workspace is "clean" or its files are "agreed" to. "unanswered" asks the
   * user, also after any change of a file; "refused" was answered with no.
   */
  readonly state: "clean" | "agreed" | "refused" | "unanswered";
  readonly workspace: string;
  /** The engine settings and plug-ins found, by full path. */
  readonly files: readonly string[];
  /** SHA-256 by path, of `files` and of what they load. */
  readonly digests: Readonly<Record<string, string>>;
}

/** What the user answered about engine files that workspaces bring, kept for as long as the files stay the same. */
export class WorkspaceAgreements {
  readonly #answers: JsonDocument<Record<string, unknown>>;

  constructor(file: string) {
    this.#answers = recordDocument(() => file, { mode: OWNER_ONLY });
  }

  /** Looks at the files anew each time. Ask before every start of the engine in a workspace. */
  review(folder: string): WorkspaceReview {
    const workspace = realPathOf(folder);
    const files = findForeignEngineFiles(workspace);
    if (!files.length) return { state: "clean", workspace, files, digests: {} };
    const digests = digestWithImports(files);
    // Unreadable answers count as none: then the user is asked again.
    const kept = this.#answers.readOr({})[workspace];
    const isSame = isPlainRecord(kept) && stableStringify(kept.digests ?? null) === stableStringify(digests);
    const state = !isSame ? "unanswered" : kept.agreed === true ? "agreed" : "refused";
    return { state, workspace, files, digests };
  }

  /** Keeps the answer to a review: it holds for the files as they were when the user was asked. */
  answer({ workspace, digests }: WorkspaceReview, agreed: boolean): void {
    this.#answers.update((answers) => ({ ...answers, [workspace]: { agreed, digests } }));
  }
}

/** Why the engine doesn't start in a workspace, naming the files. */
export interface WorkspaceRefusal {
  readonly code: string;
  readonly params: { readonly detail: string };
  /** The same in English, for the stored turn and for outside callers. */
  readonly message: string;
}

export function foreignEngineFilesRefusal(files: readonly string[]): WorkspaceRefusal {
  const names = files.map(escapeLocalPathText).join(", ");
  return {
    code: "WORKSPACE_NOT_TRUSTED",
    params: { detail: names },
    message: `This folder contains its own settings or plug-ins for the assistant, so the assistant does not start here: ${names}`,
  };
}
