import type { CodedMessage, LooseRecord } from "../values/index.ts";
import type { ClientPolicy } from "./application.ts";
import { call, callPacked, plain, plainOrEmpty, push } from "./member.ts";
import type { IpcResult, Refusal } from "./result.ts";

/** An answer of the maker's service. */
type ServiceAnswer<Body extends object = LooseRecord> =
  { ok: true; json: Body } | (Refusal & { status?: number });

export interface AccountUser {
  id: string;
  phoneE164?: string;
  [field: string]: unknown;
}

export interface Organization {
  id: string;
  name: string;
  [field: string]: unknown;
}

export interface AccountStatus {
  loggedIn: boolean;
  user?: AccountUser | null;
  /** The service has ended the last sign-in, and nobody has signed in or out since. */
  hasEnded?: boolean;
  /** Accounts are switched off. */
  disabled?: true;
}

/** What the update pill and the update page show. Every change pushes the whole record. */
export interface UpdateState {
  ok: boolean;
  phase:
    | "idle"
    | "checking"
    | "available"
    | "downloading"
    | "downloaded"
    | "restart_pending"
    | "installing"
    | "error";
  /** Runs from a clone, which is updated through git and never installs a release. */
  isClone: boolean;
  currentVersion: string;
  latestVersion: string;
  platformKey: string;
  hasUpdate: boolean;
  source: "service" | "static" | null;
  package: { url: string; sha256: string; size: number | null } | null;
  notes: string;
  force: boolean;
  feedUrl: string;
  canAutoInstall: boolean;
  canManualDownload: boolean;
  /** The installation waits until no conversation is being answered. */
  waitingForIdle: boolean;
  progress: { percent: number; transferred: number; total: number; bytesPerSecond: number } | null;
  error: { code: string; detail: string } | null;
  updatedAt: string;
}

export interface UsageTotals {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  messageCount: number;
  costRmb: number;
}

export interface UsageDay extends UsageTotals {
  date: string;
  turnCount: number;
}

export interface UsageSummary {
  pricingId: string;
  today: UsageDay;
  /** Newest first, without today. */
  history: UsageDay[];
  rangeTotals: UsageTotals;
  historyDays: number;
}

export interface UsageOverview {
  deviceId: string;
  source: "server" | "local";
  /** Why the figures are this computer's own. */
  serverError?: string | null;
  summary: UsageSummary;
}

export interface ContactRequest {
  name?: string;
  email?: string;
  company?: string;
  phone?: string;
  subject?: string;
  message?: string;
  source?: string;
}

export interface FeedbackImage {
  name: string;
  mimeType: string;
  sizeBytes: number;
  width?: number;
  height?: number;
  data: Uint8Array | ArrayBuffer;
}

/** What the forms hold the user to, and the main process the forms. */
export const FEEDBACK_LIMITS = {
  emailForm: /^[^\s@]+@[^\s@]+\.[^\s@]+$/,
  shortestMessage: 8,
  longestMessage: 4000,
  mostImages: 5,
  mostImageBytes: 10 * 1024 * 1024,
  imageTypes: ["image/png", "image/jpeg", "image/webp"],
};

type CheckStatus = "ok" | "warning" | "error";

/** `label` and `detail` are for the publisher's support. The page tells a check by its `id` and its code. */
export interface DiagnosticCheck extends CodedMessage {
  id: string;
  status: CheckStatus;
  label: string;
  detail: string;
  /** The repair that would mend it, or the empty text. */
  action: string;
}

export interface DiagnosticsReport {
  ok: true;
  generatedAt: string;
  summary: { status: CheckStatus; title: string; issueCount: number };
  checks: DiagnosticCheck[];
  recommendedActions: { id: string; label: string }[];
  context: LooseRecord;
}

export type SubmitAnswer = IpcResult<{ id: string | null }>;
type LoginInput = { phone: string; code: string };

export const serviceMembers = {
  getAccountStatus: call<IpcResult<AccountStatus>>("account:status"),
  sendAccountSmsCode: callPacked<[phone: string], ServiceAnswer>("account:sms-send").as((phone) => [
    { phone },
  ]),
  /** A failed refresh of the model configuration does not undo the login. */
  loginAccountWithSms: callPacked<
    [phoneOrInput: string | LoginInput, code?: string],
    | { ok: true; user: AccountUser; modelConfigReady: boolean; modelConfigError: string }
    | (Refusal & { status?: number })
  >("account:sms-login").as((phoneOrInput, code) => [
    typeof phoneOrInput === "object" ? phoneOrInput : { phone: phoneOrInput, code },
  ]),
  logoutAccount: call<IpcResult>("account:logout"),
  /** After a sign-in, a sign-out or the end of a session: what is stored has another owner from now on. */
  onPrincipalChanged: push<null>("account:principal-changed"),
  fetchAccountOrganizations: call<IpcResult<{ organizations: Organization[] }>>("account:organizations"),
  /** Empty for the personal account. */
  getCurrentOrganizationId: call<IpcResult<{ organizationId: string }>>("account:current-organization"),
  setCurrentOrganizationId: call<[organizationId: string], IpcResult<{ organizationId: string }>>(
    "account:set-current-organization",
    plain,
  ),

  getServiceSettings:
    call<IpcResult<{ apiBaseUrl: string; configurable: false; policy: ClientPolicy }>>(
      "service:get-settings",
    ),
  testServiceConnection: call<ServiceAnswer>("service:test-connection"),

  getUpdateSettings:
    call<
      IpcResult<{ manifestUrl: string; autoUpdateBaseUrl: string; autoFeedUrl: string; configurable: false }>
    >("updates:get-settings"),
  getUpdateState: call<UpdateState>("updates:get-state"),
  checkForUpdates: call<UpdateState>("updates:check"),
  /** Joins a check that runs already. */
  kickUpdateCheck: call<UpdateState>("updates:kick-check"),
  downloadUpdate: call<UpdateState>("updates:download"),
  /** Waits until no conversation is being answered, unless `force` is set. */
  installUpdate: call<[options?: { force?: boolean }], UpdateState>("updates:install", plainOrEmpty),
  openUpdateDownload: callPacked<
    [url: string],
    IpcResult<object, "INVALID_URL" | "UNTRUSTED_DOWNLOAD_ORIGIN" | "OPEN_FAILED">
  >("updates:open-download").as((url) => [{ url }]),
  onUpdateState: push<UpdateState>("updates:state"),

  getUsageSummary: call<IpcResult<UsageOverview>>("usage:get-summary"),

  submitFeedback: call<
    [
      feedback: Pick<ContactRequest, "name" | "email" | "subject" | "message"> & {
        category?: string;
        attachments?: readonly FeedbackImage[];
      },
    ],
    SubmitAnswer
  >("support:submit-feedback", plain),
  submitContact: call<[request: ContactRequest], SubmitAnswer>("support:submit-contact", plain),
  runSupportDiagnostics: call<DiagnosticsReport>("support:run-diagnostics"),
  submitDiagnosticsFeedback: call<
    [feedback?: { message?: string; diagnostic?: DiagnosticsReport }],
    SubmitAnswer
  >("support:submit-diagnostics-feedback", plain),
};
