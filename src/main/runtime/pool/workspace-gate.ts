import {
  foreignEngineFilesRefusal,
  type WorkspaceAgreements,
  type WorkspaceRefusal,
  type WorkspaceReview,
} from "../policy/index.ts";

const HOW_TO_AGREE = "Send a message in this workspace, and you are asked whether you trust them.";

/**
 * Keeps the engine out of folders whose engine settings or plug-ins the user has not agreed to. Conversations that
 * start in one folder at the same time share one question.
 */
export class WorkspaceGate {
  readonly #agreements: WorkspaceAgreements;
  readonly #ask: (review: WorkspaceReview) => Promise<boolean | null>;
  readonly #questions = new Map<string, Promise<void>>();

  constructor(agreements: WorkspaceAgreements, ask: (review: WorkspaceReview) => Promise<boolean | null>) {
    this.#agreements = agreements;
    this.#ask = ask;
  }

  /** Whether the engine may work there as things stand. Asks nobody. */
  isOpen(cwd: string): boolean {
    return isOpen(this.#agreements.review(cwd));
  }

  /** Null lets the engine in. */
  async refuse(cwd: string): Promise<WorkspaceRefusal | null> {
    let review = this.#agreements.review(cwd);
    if (review.state === "unanswered") {
      await this.#question(review);
      // The answer holds for the files that the question named, not for what they became meanwhile.
      review = this.#agreements.review(cwd);
    }
    return isOpen(review) ? null : foreignEngineFilesRefusal(review.files);
  }

  /** The same where nobody is there to answer. The question is left for the user's next message. */
  refuseUnasked(cwd: string): WorkspaceRefusal | null {
    const review = this.#agreements.review(cwd);
    if (isOpen(review)) return null;
    const refusal = foreignEngineFilesRefusal(review.files);
    if (review.state !== "unanswered") return refusal;
    return { ...refusal, code: "WORKSPACE_TRUST_UNASKED", message: `${refusal.message}. ${HOW_TO_AGREE}` };
  }

  #question(review: WorkspaceReview): Promise<void> {
    const open = this.#questions.get(review.workspace);
    if (open) return open;
    const question = this.#ask(review)
      .then((agreed) => {
        if (agreed !== null) this.#agreements.answer(review, agreed);
      })
      .finally(() => this.#questions.delete(review.workspace));
    this.#questions.set(review.workspace, question);
    return question;
  }
}

const isOpen = ({ state }: WorkspaceReview) => state === "clean" || state === "agreed";
