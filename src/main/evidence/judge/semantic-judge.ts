import { errorMessage, getLogger } from "../../base/index.ts";
import type { ModelAnswer, ModelQuestion } from "../../models/index.ts";
import { buildSemanticJudgePrompt, type JudgeQuestion } from "./prompt.ts";
import { parseVerdict, type Verdict } from "./verdict.ts";

const log = getLogger("evidence-judge");

const REPLY_TOKENS = 8000;
const DEFAULT_TIMEOUT_MS = 30_000;
/** A gateway that let one question run out of time would hold back the next answers just as long. */
const HURRIED_FOR_MS = 3 * 60_000;
const HURRIED_SHARE = 1 / 3;

export type Judgement = (Verdict & { readonly ok: true }) | { readonly ok: false; readonly reason: string };

/** Compares an answer with its sources. Never rejects. */
export type Judge = (question: JudgeQuestion) => Promise<Judgement>;

/** The model that the conversation talks to, which has seen the evidence already. */
export interface JudgeGateway {
  addressOf(sessionId: string): string;
  ask(sessionId: string, question: ModelQuestion): Promise<ModelAnswer>;
}

/** Puts a turn's answer and its sources to a model, in one call. */
export class SemanticJudge {
  readonly #gateway: JudgeGateway;
  /** By gateway address. */
  readonly #hurriedUntil = new Map<string, number>();

  constructor(gateway: JudgeGateway) {
    this.#gateway = gateway;
  }

  async judgeTurnSemantics(sessionId: string, question: JudgeQuestion): Promise<Judgement> {
    const judgement = await this.#ask(sessionId, question).catch((error) =>
      unavailable(`resolve_error:${errorMessage(error)}`),
    );
    if (!judgement.ok) log.warn("judge unavailable: %s", judgement.reason);
    return judgement;
  }

  async #ask(sessionId: string, question: JudgeQuestion): Promise<Judgement> {
    const address = this.#gateway.addressOf(sessionId);
    const isHurried = performance.now() < (this.#hurriedUntil.get(address) ?? 0);
    const configured = Number(process.env.TOVIX_EVIDENCE_JUDGE_TIMEOUT_MS);
    const timeoutMs = Math.ceil(
      (configured > 0 ? configured : DEFAULT_TIMEOUT_MS) * (isHurried ? HURRIED_SHARE : 1),
    );
    const user = buildSemanticJudgePrompt(question);
    const answer = await this.#gateway.ask(sessionId, { user, maxTokens: REPLY_TOKENS, timeoutMs });
    if (!answer.ok && answer.timedOut) {
      this.#hurriedUntil.set(address, performance.now() + HURRIED_FOR_MS);
      return unavailable(`timeout_${timeoutMs}ms`);
    }
    if (!answer.ok) return unavailable(answer.error);
    if (answer.texts.length === 0) return unavailable("transport_empty");
    const verdict = answer.texts.map(parseVerdict).find(Boolean);
    return verdict ? { ok: true, ...verdict } : unavailable("verdict_unparseable");
  }
}

const unavailable = (reason: string): Judgement => ({ ok: false, reason });
