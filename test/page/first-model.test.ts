/*
 * Drives the application through its own page, from the notice about a missing model to a setup
 * that outlasts a restart. One long test shares a scripted gateway, a key store and one set of
 * folders: it saves three wrong entries and then the right one, talks to the model twice, changes
 * three settings and starts the application again on the same folders and key store. Each stage
 * builds on what the one before has left, so the stages cannot change places.
 */
import { expect, onTestFinished, test } from "vitest";
import { endRun, makeFolders, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";
import { lacksKeyStore, startKeyStore } from "../bench/key-store.ts";

/**
 * For polls that wait on the application's own work. The polls without it keep the short default
 * of the test runner.
 */
const WAIT = { timeout: 60_000 };
const KEY = "sk-right-0123456789";

test.skipIf(lacksKeyStore())(
  "a new user is led to a model, is answered, and keeps every choice over a restart (needs gnome-keyring)",
  async () => {
    const gateway = await startGateway({ key: KEY, model: "own-model" });
    const keyStore = await startKeyStore();
    const folders = makeFolders();
    let app = await startApplication({ folders, env: keyStore.env });
    // The closure reads `app` when it runs, so after the restart below it ends the second
    // application. It runs also if an expectation fails.
    onTestFinished(() => endRun(app, gateway, keyStore));
    // Looks up `app.page` at each call. That is why the same helpers still work once `app` has
    // been replaced.
    const at = (selector: string) => app.page.locator(selector);
    const textOf = (selector: string) => expect.poll(() => at(selector).innerText(), WAIT);
    const choose = async (selectId: string, value: string) => {
      await at(`#${selectId}CustomButton`).click();
      // `:popover-open` keeps the click to the list that has just opened; the other lists may hold
      // options with the same value.
      await at(`.tovix-select-menu:popover-open [data-value="${value}"]`).click();
    };

    await at(".setup-notice button").click();
    await expect.poll(() => at("#modelCatalogProvider option").count()).toBe(12);
    // Without a service, neither would lead anywhere.
    expect(await at("nav [data-settings-page=account], #modelDiagnoseRestoreBtn").count()).toBe(0);
    await at("#modelAdvancedBlock > summary").click();
    const save = async (address: string, key: string, model: string) => {
      await at("#modelCustomBaseUrl").fill(address);
      await at("#modelCustomApiKey").fill(key);
      await at("#modelCustomId").fill(model);
      await app.page.keyboard.press("Enter");
    };
    // Address, key and model name are wrong one at a time, with the other two right, so that each
    // message can be laid to one cause.
    await save("nonsense", KEY, "own-model");
    await textOf("#modelCustomStatus").toContain("The address is not usable");
    await save(gateway.url, "sk-wrong-0123456789", "own-model");
    await textOf("#modelCustomStatus").toContain("Check the key");
    await save(gateway.url, KEY, "other-model");
    await textOf("#modelCustomStatus").toContain("Check the model's name");
    await save(gateway.url, KEY, "own-model");
    await textOf("#modelCustomList").toContain("In use");
    await at(".setup-notice").waitFor({ state: "hidden" });
    await app.page.keyboard.press("Escape");

    await at("#modelSelectionBtn").click();
    await at("#modelSelectionModeManual").click();
    await textOf("#modelSelectionLabel").toBe("own-model");
    await app.page.keyboard.press("Escape");
    gateway.reply("Hello from your own model.");
    await app.say("Hello?");
    await textOf(".messages").toContain("Hello from your own model.");
    expect(gateway.turns().map(({ body }) => body.model)).toEqual(["own-model"]);
    // The turn must have ended before the next message is said.
    await at("#interruptBtn").waitFor({ state: "hidden" });
    gateway.reply([{ status: 401, message: "No." }]);
    await app.say("And again?");
    const failure = at(".assistant-turn-ending").last();
    await failure.waitFor(WAIT);

    await at("#settingsBtn").click();
    await at("nav [data-settings-page=general]").click();
    await choose("themeModeSelect", "dark");
    await choose("textSizeModeSelect", "large");
    await choose("localeSelect", "zh-CN");
    await textOf(".toast-container").toContain("语言已切换");
    // The failure was drawn while the page was in English. Four Han characters in a row show that
    // it has been worded anew without a reload.
    await expect.poll(() => failure.innerText()).toMatch(/\p{Script=Han}{4}/u);

    await app.stop();
    app = await startApplication({ folders, env: keyStore.env });
    const look = () =>
      app.page.evaluate(() => {
        const { lang, dataset } = document.documentElement;
        return [lang, dataset.theme, dataset.textSize];
      });
    await expect.poll(look).toEqual(["zh-CN", "dark", "large"]);
    await textOf("#modelSelectionLabel").toBe("own-model");
    await at("#settingsBtn").click();
    await at("nav [data-settings-page=model]").click();
    await at(".model-row").waitFor();
    await at(".model-locked").waitFor({ state: "hidden" });
    // Looked at last, when the model's row has been drawn: on a page that is still empty this
    // would pass without showing anything.
    expect(await app.page.content()).not.toContain(KEY);
  },
  240_000,
);
