import type { BrowserContext, Page, Request } from "playwright-core";
import { parseJson } from "../../../shared/values/index.ts";
import { tellsOfFailure } from "../../../shared/web-systems/index.ts";

const POLL_MS = 50;
const QUIET_MS = 350;
/** Some pages ask without end whether there is anything new. */
const READ_LIMIT_MS = 5000;
const SEND_LIMIT_MS = 30_000;
const ANSWER_CHARS = 300;

/** What a press has sent to the system, and what that answered. */
export interface Sending {
  readonly request: string;
  /** 0 while no answer has come. */
  status: number;
  /** The answer itself, unless it is a page. */
  answer: string;
  /** The system has said so. After a mere error of the server, or no answer, it may have been stored. */
  isRefused: boolean;
}

export const isTaken = ({ status, isRefused }: Sending): boolean => status > 0 && status < 400 && !isRefused;

/** What goes on between the page and its system, and what the page says in a window of the browser. */
export interface Traffic {
  /** Grows while the run goes on. */
  readonly sendings: readonly Sending[];
  readonly dialogs: readonly string[];
  /** Waits for the answers to what the page asks from now on. */
  settle(page: Page): Promise<void>;
}

async function readAnswer(request: Request, sending: Sending): Promise<void> {
  const response = await request.response();
  if (!response) return;
  const isData = /json|text\/plain/.test(response.headers()["content-type"] ?? "");
  // The page that has asked may be gone by now, and the answer with it.
  const text = isData ? await response.text().catch(() => "") : "";
  sending.answer = text.slice(0, ANSWER_CHARS);
  const status = response.status();
  sending.isRefused = (status >= 400 && status < 500) || tellsOfFailure(parseJson(text));
  sending.status = status;
}

export function watchTraffic(
  context: BrowserContext,
  { mayWrite, isSending }: { mayWrite: boolean; isSending: (request: Request) => boolean },
): Traffic {
  const sendings: Sending[] = [];
  const dialogs: string[] = [];
  const open = new Map<Request, Sending | null>();
  let changedAt = Date.now();
  context.on("request", (request) => {
    changedAt = Date.now();
    const sending = isSending(request)
      ? {
          request: `${request.method()} ${request.url().replace(/[?;#].*/s, "")}`,
          status: 0,
          answer: "",
          isRefused: false,
        }
      : null;
    if (sending) sendings.push(sending);
    open.set(request, sending);
  });
  const close = async (request: Request) => {
    const sending = open.get(request);
    if (sending) await readAnswer(request, sending).catch(() => undefined);
    open.delete(request);
    changedAt = Date.now();
  };
  context.on("requestfinished", close);
  context.on("requestfailed", close);
  context.on("dialog", (dialog) => {
    dialogs.push(dialog.message());
    // "Really delete?" comes after a click that the user has allowed.
    const mayAccept = mayWrite || !["confirm", "prompt"].includes(dialog.type());
    const answered = mayAccept ? dialog.accept() : dialog.dismiss();
    answered.catch(() => undefined);
  });
  return {
    sendings,
    dialogs,
    async settle(page) {
      const since = Date.now();
      changedAt = since;
      for (const [request, sending] of open) if (!sending) open.delete(request);
      const isWaiting = () => {
        const limit = [...open.values()].some(Boolean) ? SEND_LIMIT_MS : READ_LIMIT_MS;
        return Date.now() - since < limit && (open.size > 0 || Date.now() - changedAt < QUIET_MS);
      };
      while (isWaiting()) await page.waitForTimeout(POLL_MS);
    },
  };
}
