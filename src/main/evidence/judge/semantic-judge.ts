import { errorMessage, getLogger } from "../../base/index.ts";
import { type ChatRequest, type JudgeConnection, judgeChatRequest, replyTexts } from "./judge-chat.ts";
import { buildSemanticJudgePrompt, type JudgeQuestion } from "./prompt.ts";
import { parseSemanticVerdict, type SemanticJudgeVerdict } from "./verdict.ts";

const log = getLogger("evidence-judge");

const DEFAULT_TIMEOUT_MS = 30_000;
/** A gateway that let one question run out of time would hold back the next answer just as long. */
const PAUSE_AFTER_TIMEOUT_MS = 10 * 60_000;

export type Judgement =
  | { readonly ok: true; readonly verdict: SemanticJudgeVerdict }
  | { readonly ok: false; readonly reason: string };

/** Rules on what comparing texts cannot decide. Never rejects. */
export type Judge = (question: JudgeQuestion) => Promise<Judgement>;

export interface JudgeGateway {
  /** Of the model that the conversation talks to, which has seen the evidence already. */
  connectionFor(sessionId: string): JudgeConnection;
  /** Ends within its time limit, follows no redirection, and never rejects. */
  post(request: ChatRequest & { readonly timeoutMs: number }): Promise<{
    readonly status: number | null;
    readonly json: unknown;
    /** Empty for a status of success. */
    readonly error: string;
    readonly timedOut: boolean;
  }>;
}

/** Puts a turn's open claims and links to a model, in one call. */
export class SemanticJudge {
  readonly #gateway: JudgeGateway;
  /** By gateway address. */
  readonly #pausedUntil = new Map<string, number>();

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
    const connection = this.#gateway.connectionFor(sessionId);
    const fault = faultOf(connection);
    if (fault) return unavailable(fault);
    if (performance.now() < (this.#pausedUntil.get(connection.baseUrl) ?? 0))
      return unavailable("paused_after_timeout");

    const configured = Number(process.env.TOVIX_EVIDENCE_JUDGE_TIMEOUT_MS);
    const timeoutMs = configured > 0 ? configured : DEFAULT_TIMEOUT_MS;
    const request = judgeChatRequest(connection, buildSemanticJudgePrompt(question));
    const { status, json, error, timedOut } = await this.#gateway.post({ ...request, timeoutMs });
    if (timedOut) {
      this.#pausedUntil.set(connection.baseUrl, performance.now() + PAUSE_AFTER_TIMEOUT_MS);
      return unavailable(`timeout_${timeoutMs}ms`);
    }
    if (error) return unavailable(status === null ? `transport_error:${error}` : `http_${status}`);
    const replies = replyTexts(json);
    if (replies.length === 0) return unavailable("transport_empty");
    const verdict = replies.map((reply) => parseSemanticVerdict(reply, question)).find(Boolean);
    return verdict ? { ok: true, verdict } : unavailable("verdict_unparseable");
  }
}

const unavailable = (reason: string): Judgement => ({ ok: false, reason });

function faultOf({ baseUrl, apiKey, needsKey, model }: JudgeConnection): string {
  if (!/^https?:\/\//i.test(baseUrl)) return "base_url_unresolved";
  if (!apiKey && needsKey) return "api_key_missing";
  if (apiKey.startsWith("$")) return "api_key_placeholder";
  return model ? "" : "model_missing";
}
