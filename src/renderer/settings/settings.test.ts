/*
 * Drives the settings sheet in a page, from opening it to changing, saving and signing in. The
 * tests set answers for the main side, hold some of them back, and compare the visible text with
 * the calls that were made. Many steps depend on state left by the step before, such as the last
 * open page or an answer that is still held. The helpers for signing in and opening the account
 * page are shared by the tests that need them.
 */
import { expect, test } from "vitest";
import { startPageBench } from "../base/testing/bench.ts";
import { useSheet } from "./testing/sheet-fixture.ts";

const { inPage, at, load, bench, calls, press, textOf, focused, answer, open, choose } = useSheet(() =>
  startPageBench({ entry: "settings/testing/entry.ts" }),
);
const toasts = () => textOf(".toast-msg");
/**
 * An answer holds for later requests, so this has to come before the sheet is opened.
 */
const withAccounts = () => answer("getAppPolicy", { ok: true, features: {} });

test("the sheet opens on its last page and gives the focus back; Escape closes one layer at a time", async () => {
  await at("#accountMenuBtn").click();
  await textOf("[role=menuitem]").toBe("Phone control|Settings|Help");
  await at("[role=menuitem]").last().click();
  // The last menu item, Help, leads to the sheet with the About page in front.
  await textOf("#settingsAboutVersion").toBe("Version 1.2.3");
  await textOf("[aria-current=page]").toBe("Help|About");

  await at("nav [data-settings-page=permission]").click();
  await at("#permissionModeSelectCustomButton").click();
  // The first Escape closes the open list and not the sheet, as the next step still uses a control
  // on the page.
  await press("Escape");
  await choose("permissionModeSelect", "full");
  await at("[role=alertdialog]").waitFor();
  // Escape in the question counts as a no, so the select must go back to the mode it had.
  await press("Escape");
  await textOf("#permissionModeSelectCustomButton").toBe("Ask first");
  // An Escape during composition belongs to the input method, which uses it to drop a half-typed
  // word. The sheet must not take it as its own.
  await at("#settingsCloseBtn").dispatchEvent("keydown", { key: "Escape", isComposing: true });
  expect(await at("#settingsPanel").isVisible()).toBe(true);
  await press("Escape");
  // The focus goes back to the button that the sheet was opened from.
  await focused().toBe("accountMenuBtn");

  await open("account");
  // The account page was asked for, but the page that was open last is shown. This test has set no
  // answer that turns accounts on.
  await textOf("#settingsPageTitle").toBe("Permissions");
  await bench().page.mouse.click(5, 5);
  expect(await at("#settingsPanel").isVisible()).toBe(false);
  // Neither the declined question nor the request for the account page may have reached the main
  // side.
  expect([await calls("setActivePermission"), await calls("getAccountStatus")]).toEqual([[], []]);
});

// Covers three kinds of trouble at once: requests without an answer, a rejected one, and one that
// is answered with an error.
test("a page that never answers, and one that fails, hold up no other", async () => {
  await inPage((base) => {
    base.hold("getAppPolicy");
    base.hold("listMediaProviders");
    base.main.answers.listPermissions = () => Promise.reject(new Error("gone"));
  });
  await answer("listSearchSettings", { ok: false, error: "ODD" });
  await open("model");
  await textOf("#modelCatalogProviderCustomButton").toBe("North");
  await open("search");
  await textOf(".settings-status").toContain("could not be read");
  // The request that is still waiting is not made a second time when another page is opened.
  expect(await calls("listMediaProviders")).toHaveLength(1);

  // Without its own answer the call falls back to the usual one, so the button in the status line
  // can now succeed.
  await inPage((base) => delete base.main.answers.listSearchSettings);
  await at(".settings-status button").click();
  await textOf("#searchProviderSelectCustomButton").toBe("Alibaba IQS");
});

test("the policy that was asked for last holds, and a refused one falls back to the edition", async () => {
  // Holds back the policy request of the first opening, so that the second one overtakes it.
  await inPage((base) => base.hold("getAppPolicy"));
  await open("general");
  await answer("getAppPolicy", { ok: false, error: "ODD", features: {} });
  // The policy is refused, so the features of the edition have to decide what is offered.
  await answer("getAppEdition", { ok: true, features: { usage: false } });
  await open("general");
  await textOf("#accountMenuName").toBe("Not signed in");
  // The oldest request is answered last. The account entry must still be there afterwards, which
  // the next click relies on.
  await inPage((base) => base.release());
  await at("nav [data-settings-page=account]").click();
  await textOf("#accountStatusText").toBe("Signed out");
});

// Starts in Chinese and moves to Arabic, so that both the loaded texts and the direction of the
// page have to change.
test("theme, text size and language switch at once, also in a sheet that was loaded in another language", async () => {
  await load();
  await inPage(async (base) => {
    base.usual.setLocale("zh-CN");
    localStorage.setItem("tovix.lastLocale", "zh-CN");
    await base.startSettings();
  });
  await open("general");
  await textOf("#settingsPageTitle").toBe("通用");
  await choose("themeModeSelect", "dark");
  await choose("textSizeModeSelect", "large");
  await choose("localeSelect", "ar");
  await textOf("#themeModeSelectCustomButton").toBe("داكن");
  // The label for screen readers has to change with the visible text, as it is set apart from it.
  expect(await at("#themeModeSelectCustomButton").getAttribute("aria-label")).toBe("المظهر");
  expect(await at("html[dir=rtl][data-theme=dark][data-text-size=large]").count()).toBe(1);

  await answer("setLocale", { ok: false, error: "DISK_FULL" });
  await choose("localeSelect", "en");
  // The message is in English, so the language did switch, although it could not be stored.
  await toasts().toContain("The language could not be saved");
});

test("the switches for finished tasks are there only when something tells of them", async () => {
  // In this first sheet nothing was given that could tell of finished tasks, so the switches must
  // be missing altogether.
  await open("general");
  expect(await at("#completionSoundToggle").count()).toBe(0);
  await load();
  await inPage((base) =>
    base.startSettings({
      alerts: {
        // One switch starts on and the other off, so the two clicks cover both directions.
        getNotificationPrefs: () => ({ sound: true, notify: false }),
        setNotificationPrefs: (patch) => base.told.push(JSON.stringify(patch)),
      },
    }),
  );
  await open("general");
  await at("#completionSoundToggle").click();
  await at("#completionNotifyToggle").click();
  // Each click sends just the setting that it changes. The other one is left out, not repeated
  // with its old value.
  expect(await inPage((base) => base.told)).toEqual(['{"sound":false}', '{"notify":true}']);
});

// Each row names the page, its select, the value to choose, the call that stores it, and the label
// before and after. The empty value in the last row is the choice "Automatic".
test.each([
  ["permission", "permissionModeSelect", "plan", "setActivePermission", "Ask first", "Plan only"],
  ["search", "searchProviderSelect", "searxng", "setSearchProvider", "Alibaba IQS", "SearXNG"],
  ["media", "media-image-provider", "", "setMediaChoice", "House", "Automatic"],
] as const)("the %s page shows only what was stored", async (pageId, id, value, member, before, after) => {
  const shown = () => textOf(`#${id}CustomButton`);
  await open(pageId);
  // While a task is running, the change must be refused before the storing call is made, and the
  // select must show the old label.
  await inPage((base) => Object.assign(base.main, { isRunning: true }));
  await choose(id, value);
  await toasts().toContain("once no task is running");
  await shown().toBe(before);
  expect(await calls(member)).toEqual([]);

  await inPage((base) => Object.assign(base.main, { isRunning: false }));
  // Now the call is made and fails. The message has to say both what did not happen and why.
  await answer(member, { ok: false, error: "STORAGE_UNAVAILABLE" });
  await choose(id, value);
  await toasts().toMatch(/could not be changed\. .*Tovix's data could not be saved/);
  await shown().toBe(before);

  // Drops all answers that the test has set, so the same choice goes through and the new label may
  // appear.
  await inPage((base) => Object.assign(base.main, { answers: {} }));
  await choose(id, value);
  await shown().toBe(after);
});

test("a read that was overtaken by a change is dropped; a refused address stays in its field", async () => {
  await open("search");
  await at("#searchProviderSelect").waitFor();
  // The second opening starts a read that waits, and the provider is changed meanwhile. What this
  // read brings is older than the change.
  await inPage((base) => base.hold("listSearchSettings"));
  await open("search");
  await choose("searchProviderSelect", "searxng");
  await at("#searchSearxngUrl").fill("no address");
  // The late read must neither bring back the old provider nor wipe the address field that is
  // being filled in.
  await inPage((base) => base.release());
  await press("Enter");
  await toasts().toContain("This is not a valid web address");
  // The refused text stays, so that the user can correct it and need not type it again.
  expect(await at("#searchSearxngUrl").inputValue()).toBe("no address");
  await at("#searchSearxngUrl").fill(" https://find.test/search?q=1 ");
  await press("Enter");
  // Spaces, path and query are cut off, and only the origin of the address is kept.
  await expect.poll(() => at("#searchSearxngUrl").inputValue()).toBe("https://find.test");
});

test("a media key goes to the provider that it was typed for, and leaves the page once it is saved", async () => {
  await open("media");
  await textOf("[data-modality=video]").toContain("No service supplies this");
  await at("[data-modality=image] [data-source=own]").click();
  await textOf("#media-image-providerCustomButton").toBe("Choose a provider");
  await choose("media-image-provider", "brush");
  // This key is typed for one provider and never saved. It must not follow when the provider is
  // switched on the next line.
  await at("#media-image-apiKey").fill("for-brush");
  await choose("media-image-provider", "easel");
  await textOf("[data-modality=image]").toContain("Easel (key missing");
  // The group id is looked up as a plain text field. The spaces around it are there to be trimmed.
  await at("#media-image-groupId[type=text]").fill(" g7 ");
  await answer("setMediaProviderKey", { ok: false, error: "KEY_STORE_UNAVAILABLE" });
  await press("Enter");
  await textOf("[data-modality=image] .settings-status").toContain("password store");
  await inPage((base) => delete base.main.answers.setMediaProviderKey);
  // Saving without encryption is offered only after the password store has failed, and needs a
  // click of its own.
  await at("[data-modality=image]").getByText("Save without encryption").click();
  await textOf("[data-modality=image]").toContain("Easel (your key)");
  // Both calls name easel with an empty key, so the one typed for brush was not passed on. The
  // second repeats the first and adds only the consent to go without encryption.
  expect(await calls("setMediaProviderKey")).toEqual([
    [{ provider: "easel", values: { imageModel: "", apiKey: "", groupId: "g7" } }],
    [{ provider: "easel", values: { imageModel: "", apiKey: "", groupId: "g7" }, withoutEncryption: true }],
  ]);
  // Once they are saved, the values are no longer in the page.
  expect(await at("#media-image-groupId").inputValue()).toBe("");
});

/**
 * Needs the account page to be open. The name in the menu is the masked number: the first three
 * digits, 861, come from a number with its country code, which was not typed.
 */
async function signIn(): Promise<void> {
  await at("#accountPhoneInput").fill("13800001234");
  await at("#accountCodeInput").fill("123456");
  await press("Enter");
  await textOf("#accountMenuName").toBe("861****1234");
}

/**
 * Opens another page first and goes to the account by its entry in the navigation, so that entry
 * has to be offered.
 */
async function openAccount(): Promise<void> {
  await withAccounts();
  await open("general");
  await at("nav [data-settings-page=account]").click();
}

test("signing in: the code, its cooldown, and a menu that knows of it in every language", async () => {
  await openAccount();
  // Mixes full-width, plain and Arabic digits. Normalizing turns the first kind into plain ones,
  // and the code of the Arabic zero, 1632, leaves 0 when divided by 16. The call below therefore
  // gets 13800001234.
  await at("#accountPhoneInput").fill("１３8٠٠٠٠1234");
  await answer("sendAccountSmsCode", { ok: false, error: "SERVICE_REQUEST_FAILED" });
  await at("#accountSendSmsBtn").click();
  await textOf("#accountFormStatus").toContain("could not be reached");
  expect(await calls("sendAccountSmsCode")).toEqual([["13800001234"]]);
  await inPage((base) => delete base.main.answers.sendAccountSmsCode);
  await at("#accountSendSmsBtn").click();
  // The cooldown starts with a code that was sent. The failed attempt before it left the button
  // free to be clicked again.
  await textOf("#accountSendSmsBtn:disabled").toMatch(/Send again in \d s/);

  // The letter is dropped and the Arabic three becomes a plain one, which leaves "123". That is
  // too short for a code, so Enter must not sign in.
  await at("#accountCodeInput").fill("1a2٣");
  await press("Enter");
  expect([await at("#accountCodeInput").inputValue(), await calls("loginAccountWithSms")]).toEqual([
    "123",
    [],
  ]);
  // The button has to come back by itself once the cooldown is over.
  await at("#accountSendSmsBtn:enabled").waitFor();
  // Two tasks belong to the device and none to an account, so after signing in the page has to
  // mention those 2.
  await answer("listScheduledTasks", { ok: true, tasks: [], resting: { ofDevice: 2, ofAccounts: 0 } });
  await signIn();
  await at("text=made while signed out: 2").waitFor();
  expect(await inPage((base) => base.told)).toEqual(["models"]);
  await inPage((base) => base.setLocale("zh-CN"));
  // The monogram 34 is the last two digits of the number. It and the masked number stay the same
  // in Chinese, while the state beside them is translated.
  await textOf("#accountMenuBtn > *").toBe("34|861****1234|已登录");
});

test("a sign-in that the service ends is told by the menu and on the open page", async () => {
  await openAccount();
  await signIn();
  // From here on the status says that the sign-in has ended, which is not the same as a sign-out
  // by the user. The menu has to tell the two apart.
  await answer("getAccountStatus", { ok: true, loggedIn: false, hasEnded: true });
  // Nothing is clicked after this. The pushed events alone have to bring the menu and the open
  // page up to date.
  await bench().push("onPrincipalChanged", null);
  await bench().push("onModelsChanged", await inPage((base) => base.main.models));
  await textOf("#accountStatusText").toBe("Signed out");
  await textOf("#accountMenuName").toBe("Your sign-in has ended");
});

test("an organization that was not stored is not shown as chosen, and none outlives the sign-out", async () => {
  await openAccount();
  await signIn();
  await answer("setCurrentOrganizationId", { ok: false, error: "ODD" });
  await choose("accountOrgSelect", "o1");
  await toasts().toContain("The organisation could not be changed");
  // The choice was refused, so the select must show what is still in force.
  await textOf("#accountOrgSelectCustomButton").toBe("Personal account");

  // This request is made for the first sign-in and stays open beyond the sign-out, so its answer
  // comes too late.
  await inPage((base) => base.hold("fetchAccountOrganizations"));
  await open("account");
  await at("#accountLogoutBtn").click();
  await textOf("#accountMenuName").toBe("Not signed in");
  // The next fetch fails, so any organisation that appeared after the second sign-in could only be
  // left over from the first.
  await answer("fetchAccountOrganizations", { ok: false, error: "SERVICE_REQUEST_FAILED" });
  await inPage((base) => base.release());
  await signIn();
  await textOf(".settings-body").toContain("Your organisations could not be fetched");
  expect(await at("#accountOrgSelect").count()).toBe(0);
});

test("the offer of starter skills names those that could not be added, and why", async () => {
  // Two of the three skills share this reason and have another one between them, so the message
  // must group by reason and not just follow the list.
  const tooNew = { error: "SKILL_NEEDS_NEWER_APP" };
  const failed = [
    { id: "a", name: "Word files", ...tooNew },
    { id: "b", name: "Contracts", error: "DOWNLOAD_FAILED" },
    { id: "c", name: "Slides", ...tooNew },
  ];
  await answer("getSkillPresetGuide", { ok: true, guide: { shouldShow: true, guidePresetId: "office" } });
  await answer("applySkillPreset", { ok: true, enabled: [], failed });
  // The void drops what the call returns, so the test does not wait for the guide to end before it
  // clicks in it.
  await inPage((base) => void base.settings.maybeShowSkillPresetGuide(() => true));
  await at(".skill-preset-guide-panel").getByRole("button", { name: "Add skills" }).click();
  // Word files and Slides stand together before their common reason, and Contracts follows with
  // its own.
  await textOf("#skillPresetGuideStatus").toMatch(/Word files, Slides\. This skill needs.*Contracts\. /);
});

test("a link in an answer opens the page that it names", async () => {
  await inPage(() => {
    const link = document.createElement("button");
    // The name of the page stands in a data attribute. The button is added after the start, so
    // clicks have to be caught for elements that did not exist then.
    link.dataset.opensSettings = "memory";
    document.body.append(link);
    link.click();
  });
  await textOf("#settingsPageTitle").toBe("Memory");
});
