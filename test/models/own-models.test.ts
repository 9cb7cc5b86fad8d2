/*
 * Runs the whole application with a gateway from its settings and two more that each demand their
 * own key, then checks which host saw which key. For each protocol it saves a model, sends a
 * message, tries to switch models while the turn is open and lets the answer finish. Both rounds
 * share one conversation, so their order matters. A last message is redirected, first within its
 * host and then to another.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolders, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { lacksKeyStore } from "../bench/key-store.ts";

const KEYS = { openai: "chat-key-123456", anthropic: "messages-key-123456" };

/**
 * The set names each key once, in the order seen. With no match `match` gives null, and a set made
 * from null is empty, hence `[]`.
 */
const keysSeenBy = ({ requests }: ScriptedGateway) => [
  ...new Set(JSON.stringify(requests).match(/test-key|(?:chat|messages)-key-123456/g)),
];

test.skipIf(lacksKeyStore())(
  "a saved model answers, and its key reaches no other host (needs gnome-keyring and dbus)",
  async () => {
    const ofSettingsFile = await startGateway();
    const hosts = {
      openai: await startGateway({
        key: KEYS.openai,
        // Refusing `max_tokens` in the probe forces the other field, which the turn's body must
        // then use.
        probe: ({ body }) =>
          body.max_tokens ? [{ status: 400, message: "Use max_completion_tokens." }] : undefined,
      }),
      anthropic: await startGateway({ key: KEYS.anthropic }),
    };
    const app = await startApplication({ gatewayUrl: ofSettingsFile.url, keyStore: true });
    onTestFinished(async () => {
      // The application stops first, as it still uses the gateways and folders.
      await app.stop();
      await Promise.all([ofSettingsFile, hosts.openai, hosts.anthropic].map((gateway) => gateway.stop()));
      removeFolders(app.folders);
    });

    for (const protocol of ["openai", "anthropic"] as const) {
      const host = hosts[protocol];
      const model = {
        label: protocol,
        model: `${protocol}-model`,
        baseUrl: host.url,
        apiKey: KEYS[protocol],
        protocol,
      };
      await expect.poll(() => app.client("saveCustomModel", model)).toMatchObject({ ok: true });
      let finish: () => void = () => undefined;
      const until = new Promise<void>((resolve) => {
        finish = resolve;
      });
      // The second reply waits for `until`, so the turn stays open after the tool call and the
      // switch below meets `BUSY`.
      host.reply(
        [{ tool: "glob", input: { pattern: "*" } }],
        [{ until }, { text: `Answered by ${protocol}.` }],
      );
      await app.say(`Hello ${protocol}`);
      expect(await host.nextTurn(80_000)).toMatchObject({ protocol, body: { model: model.model } });

      expect(await app.client("setActiveModel", "custom-openai")).toEqual({ ok: false, error: "BUSY" });
      const selection = { mode: "auto", autoPoolMode: "recommended", manualModelId: "" } as const;
      expect(await app.client("setModelSelection", { ...selection, autoModelIds: [] }, null)).toMatchObject({
        ok: true,
      });
      finish();
      await app.page.getByText(`Answered by ${protocol}.`).first().waitFor();
    }

    const movedTo = (url: string) => [{ status: 307, message: "", headers: { location: `${url}/messages` } }];
    await app.untilTurnEnds();
    hosts.anthropic.reply(movedTo(hosts.anthropic.url), movedTo(ofSettingsFile.url));
    await app.say("Where to?");
    await app.page.locator(".assistant-turn-ending").waitFor();
    // Four turns: the tool call and the answer of the loop, then the redirected request and its
    // repeat on the same host. The second redirect leads elsewhere and is not followed, hence 0.
    expect([hosts.anthropic.turns().length, ofSettingsFile.turns().length]).toEqual([4, 0]);

    const [chat] = hosts.openai.turns();
    expect([chat?.body.max_tokens, chat?.body.max_completion_tokens]).toEqual([undefined, 16_384]);
    expect(JSON.stringify(hosts.anthropic.turns()[0]?.body)).toContain("Answered by openai.");
    expect([hosts.openai, hosts.anthropic, ofSettingsFile].map(keysSeenBy)).toEqual([
      [KEYS.openai],
      [KEYS.anthropic],
      [],
    ]);
    const stored = readFileSync(path.join(app.folders.userData, "model-settings.json"), "utf8");
    // Both keys end in `key-123456`, so one search covers them.
    expect(stored + app.output()).not.toContain("key-123456");
  },
  240_000,
);
