/* Keys and addresses of the outside services, which are the same for all kinds of media. */
import { createHmac } from "node:crypto";
import { baseSetting, inLanguage, ScriptFailure, setting, textAt } from "../base/index.ts";
import type { AdapterContext } from "./provider.ts";

export interface Account {
  /**
   * Never throws for a lack of keys. True does not promise that `open` succeeds: DashScope counts
   * as configured by an address alone.
   */
  isConfigured(context: AdapterContext): boolean;
  /** Throws when there is no key. */
  open(context: AdapterContext): { readonly key: string; readonly base: string };
}

/**
 * Half an hour, counted from the signing in `open`.
 */
const JWT_LIFETIME_S = 1800;

/**
 * Builds the account of a service that needs a single key, which may be stored under several
 * names. The last parameter holds the words for the error message. The Chinese text brings its own
 * leading space, since it is joined directly to the word before it.
 */
function keyAccount(
  keyNames: readonly string[],
  baseOf: (context: AdapterContext) => string,
  [english, chinese] = [keyNames[0], ` ${keyNames[0]}`],
): Account {
  return {
    isConfigured: ({ env }) => Boolean(setting(env, ...keyNames)),
    open(context) {
      const key = setting(context.env, ...keyNames);
      if (key) return { key, base: baseOf(context) };
      throw new Error(
        inLanguage(
          context,
          `Missing ${english}. Configure it in model settings or environment variables.`,
          `缺少${chinese}。请在模型配置或环境变量中配置。`,
        ),
      );
    },
  };
}

const DASHSCOPE_KEYS = ["DASHSCOPE_API_KEY", "ALIYUN_BAILIAN_API_KEY"];

/** Never `DASHSCOPE_BASE_URL`, which belongs to the chat models. */
export const dashscopeVariable = ({ kind }: AdapterContext, name: "ENDPOINT" | "BASE_URL") =>
  `DASHSCOPE_${kind === "speech" ? "TTS" : kind.toUpperCase()}_${name}`;

export const dashscopeAccount: Account = {
  // An address of its own is enough here, so `open` may still throw for want of a key.
  isConfigured(context) {
    const addresses = [dashscopeVariable(context, "ENDPOINT"), dashscopeVariable(context, "BASE_URL")];
    return Boolean(setting(context.env, ...DASHSCOPE_KEYS, ...addresses));
  },
  open(context) {
    const key = setting(context.env, ...DASHSCOPE_KEYS);
    // For speech this reads `DASHSCOPE_TTS_BASE_URL`, for images `DASHSCOPE_IMAGE_BASE_URL`.
    const base = baseSetting(context.env, dashscopeVariable(context, "BASE_URL"));
    if (key) return { key, base: base || "https://dashscope.aliyuncs.com/api/v1" };
    const message = inLanguage(
      context,
      "Missing DASHSCOPE_API_KEY. Configure the DashScope API key in model settings or environment variables.",
      "缺少 DASHSCOPE_API_KEY。请在模型配置或环境变量中配置百炼 API Key。",
    );
    // The words are the same for every kind, but speech alone raises a ScriptFailure.
    throw context.kind === "speech" ? new ScriptFailure(message) : new Error(message);
  },
};

/**
 * An address can be set for one kind, as in `VOLCENGINE_VIDEO_BASE_URL`, or for the whole service;
 * the public Ark address is the last choice.
 */
export const volcengineAccount = keyAccount(
  ["VOLCENGINE_API_KEY", "ARK_API_KEY"],
  ({ env, kind }) =>
    baseSetting(env, `VOLCENGINE_${kind.toUpperCase()}_BASE_URL`, "VOLCENGINE_BASE_URL") ||
    "https://ark.cn-beijing.volces.com/api/v3",
  ["VOLCENGINE_API_KEY (Volcengine Ark API key)", " VOLCENGINE_API_KEY（火山方舟 Ark API Key）"],
);

export const zhipuAccount = keyAccount(
  ["ZHIPU_API_KEY", "BIGMODEL_API_KEY"],
  ({ env }) => baseSetting(env, "ZHIPU_BASE_URL") || "https://open.bigmodel.cn/api/paas/v4",
);

export const minimaxAccount = keyAccount(
  ["MINIMAX_API_KEY"],
  ({ env }) => baseSetting(env, "MINIMAX_BASE_URL") || "https://api.minimaxi.com",
);

/**
 * With group 42, `/a` becomes `/a?GroupId=42` and `/a?b=1` becomes `/a?b=1&GroupId=42`. Without a
 * group the address stays as it is.
 */
export function inMinimaxGroup({ env }: AdapterContext, url: string): string {
  const group = setting(env, "MINIMAX_GROUP_ID");
  return group ? `${url}${url.includes("?") ? "&" : "?"}GroupId=${encodeURIComponent(group)}` : url;
}

/** MiniMax tells of a failure inside an answer with the status 200. */
export function checkBaseResp(answer: unknown, whenSilent: string): unknown {
  // The code is read as text, so it is turned into a number before the comparison.
  if (Number(textAt(answer, "base_resp.status_code")) === 0) return answer;
  throw new Error(textAt(answer, "base_resp.status_msg") || whenSilent);
}

/** A gateway's key is used as it is. With the service's own pair of keys, a token is signed for the run. */
function authToken({ env, now }: AdapterContext): string {
  const [access, secret] = [setting(env, "KLING_ACCESS_KEY"), setting(env, "KLING_SECRET_KEY")];
  // The gateway key wins when both forms are set. Half a pair gives empty text, which callers
  // treat as not configured.
  return setting(env, "KLING_API_KEY") || (access && secret && signHs256Jwt(access, secret, now()));
}

function signHs256Jwt(accessKey: string, secretKey: string, nowMs: number): string {
  // Token times are in whole seconds, not milliseconds. Signed at second 1,000,000, a token is
  // valid from 999,995 to 1,001,800; the five seconds before allow for a service whose clock runs
  // behind.
  const now = Math.floor(nowMs / 1000);
  const signed = [
    { alg: "HS256", typ: "JWT" },
    { iss: accessKey, exp: now + JWT_LIFETIME_S, nbf: now - 5 },
  ]
    .map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    .join(".");
  // The signature covers the exact encoded text of header and claims, so that same string must be
  // sent, not one encoded again.
  return `${signed}.${createHmac("sha256", secretKey).update(signed).digest("base64url")}`;
}

export const klingAccount: Account = {
  isConfigured: (context) => Boolean(authToken(context)),
  open(context) {
    const key = authToken(context);
    if (key)
      return { key, base: baseSetting(context.env, "KLING_BASE_URL") || "https://api-beijing.klingai.com" };
    throw new Error(
      inLanguage(
        context,
        "Missing Kling credentials: gateway mode needs KLING_API_KEY, direct mode needs KLING_ACCESS_KEY + KLING_SECRET_KEY.",
        "缺少可灵凭证：网关模式需 KLING_API_KEY，直连模式需 KLING_ACCESS_KEY + KLING_SECRET_KEY。",
      ),
    );
  },
};
