import { html, nothing } from "lit-html";
import smartphone from "lucide-static/icons/smartphone.svg?raw";
import type { PairingChallenge } from "../../../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord } from "../../../../shared/values/index.ts";
import { client, createLatest, showToast, t } from "../../../base/index.ts";
import { button, lead, statusLine } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { type DirectCode, drawChallenge, drawDirectCode } from "./codes.ts";
import { asksForSignIn, isSwitchedOff, type PairingFailure } from "./failure.ts";
import { createGrantList } from "./grant-list.ts";
import "./mobile.css";
import "./texts/index.ts";

export const mobilePage: SettingsPage = {
  id: "mobile",
  group: "assistant",
  icon: smartphone,
  isOffered: (policy) => policy.isOn("mobile"),
  create,
};

const POLL_MS = 3_000;

const ACTIONS = {
  Approve: { call: (id: string) => client.mobilePairingApprove(id), look: "main", done: "Approved" },
  Deny: { call: (id: string) => client.mobilePairingDeny(id), look: "edged", done: null },
  Revoke: {
    call: (grantId: string) => client.mobilePairingRevoke({ grantId, reason: "user_action" }),
    look: "danger",
    done: "Revoked",
  },
} as const;

type Action = keyof typeof ACTIONS;
type BridgeStatus = { bridged: boolean; capabilities: LooseRecord | null };

function create({ redraw }: PageContext): PageView {
  const statusReads = createLatest();
  /** The buttons whose call has not answered yet. */
  const running = new Set<string>();
  let status: BridgeStatus | null = null;
  /** Why no phone can be paired at all. */
  let obstacle: "NeedsService" | "SwitchedOff" | null = null;
  let challenge: PairingChallenge | null = null;
  let direct: DirectCode | null = null;
  let pollTimer: ReturnType<typeof setInterval> | undefined;

  const pending = createGrantList({
    id: "mobilePairPendingList",
    heading: "settings.mobilePairPending",
    empty: "settings.mobilePairNoPending",
    read: () => client.mobilePairingPollPending(),
    drawButtons: (grantId) => [actionButton("Approve", grantId), actionButton("Deny", grantId)],
    redraw,
  });
  const devices = createGrantList({
    id: "mobilePairDeviceList",
    heading: "settings.mobilePairPaired",
    empty: "settings.mobilePairNoPaired",
    async read() {
      const answer = await client.mobilePairingListDevices();
      return answer.ok
        ? { ...answer, grants: answer.grants.filter((grant) => grant.status === "active") }
        : answer;
    },
    drawButtons: (grantId) => actionButton("Revoke", grantId),
    redraw,
  });

  async function reloadStatus(): Promise<void> {
    const isCurrent = statusReads.begin();
    const answer = await client.mobilePairingStatus();
    if (!isCurrent()) return;
    status = answer.ok ? answer : null;
    if (answer.ok) obstacle = answer.capabilityError === "NO_SERVICE_URL" ? "NeedsService" : null;
    else obstacle = isSwitchedOff(answer) ? "SwitchedOff" : null;
    redraw();
  }

  async function reloadAll(): Promise<void> {
    await Promise.all([pending.reload(), devices.reload(), reloadStatus()]);
    if (!pending.needsSignIn()) return;
    // They would pair a phone with the user before.
    challenge = null;
    direct = null;
    redraw();
  }

  async function run(name: string, work: () => Promise<void>): Promise<void> {
    running.add(name);
    redraw();
    try {
      await work();
    } finally {
      running.delete(name);
      redraw();
    }
  }

  /** While a code is shown, a phone may arrive and connect without anything being pressed here. */
  function poll(): void {
    if (obstacle || running.has("poll")) return;
    void run("poll", challenge || direct ? reloadAll : pending.reload);
  }

  async function createChallenge(): Promise<void> {
    const answer = await client.mobilePairingCreateChallenge();
    if (answer.ok) challenge = answer;
    else tellNoCode(answer);
  }

  async function createDirectCode(): Promise<void> {
    const answer = await client.mobilePairingCreateDirectCode();
    if (answer.ok) direct = answer;
    else tellNoCode(answer);
  }

  async function act(action: Action, grantId: string): Promise<void> {
    const { call, done } = ACTIONS[action];
    const { ok } = await call(grantId);
    if (!ok) showToast(t("settings.mobilePairActionFailed"), "warning");
    else if (done) showToast(t(`settings.mobilePair${done}`), "success");
    await reloadAll();
  }

  function actionButton(action: Action, grantId: string) {
    const name = `${action} ${grantId}`;
    return button({
      label: t(`settings.mobilePair${action}`),
      look: ACTIONS[action].look,
      busy: running.has(name),
      onClick: () => run(name, () => act(action, grantId)),
    });
  }

  const codeButton = (id: string, label: string, look: "main" | "edged", work: () => Promise<void>) =>
    button({ id, label: t(label), look, busy: running.has(id), onClick: () => run(id, work) });

  const drawPairing = () => html`<div class="mobile-actions">
      ${codeButton("mobilePairStartBtn", "settings.mobilePairStart", "main", createChallenge)}
      ${codeButton("mobilePairDirectBtn", "settings.mobilePairDirectStart", "edged", createDirectCode)}
      <span id="mobilePairBridgeStatus" role="status">${status?.bridged ? t("settings.mobilePairBridged") : nothing}</span>
    </div>
    ${status?.capabilities ? drawCapabilities(status.capabilities) : nothing}
    ${direct ? drawDirectCode(direct) : nothing} ${challenge ? drawChallenge(challenge) : nothing}
    ${pending.draw()} ${devices.draw()}`;

  const drawObstacle = () =>
    statusLine("mobilePairObstacle", { kind: "info", text: () => t(`settings.mobilePair${obstacle}`) });

  return {
    draw: () => html`${lead(t("settings.mobileDesc"))}${obstacle ? drawObstacle() : drawPairing()}`,
    onShown() {
      void reloadAll();
      clearInterval(pollTimer);
      pollTimer = setInterval(poll, POLL_MS);
    },
    onHidden: () => clearInterval(pollTimer),
  };
}

function tellNoCode(failure: PairingFailure): void {
  if (asksForSignIn(failure)) showToast(t("settings.mobilePairLoginRequired"), "info");
  else showToast(t("settings.mobilePairChallengeFailed"), "warning");
}

function drawCapabilities({ observeControl, voice }: LooseRecord) {
  const areOff = [observeControl, voice].every((capability) => fieldsOf(capability).enabled === false);
  const sentence = t(areOff ? "settings.mobilePairCapabilitiesDemo" : "settings.mobilePairCapabilitiesLive");
  return html`<p id="mobilePairCapabilityStatus" class="settings-note">${sentence}</p>`;
}
