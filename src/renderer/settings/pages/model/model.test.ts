/*
 * Drives the model page in a real page against a simulated main process, whose answers can be
 * replaced or held back. The tests act through the visible controls, then check the texts, the
 * focus and the recorded calls. The recorded calls matter most where nothing may be sent, or where
 * a request must go out just once. Two helpers set the common scenes: a list with two models, and
 * a form filled with an endpoint of the user's own.
 */
import { expect, test } from "vitest";
import type { CustomModelInput } from "../../../../shared/channels/index.ts";
import { startPageBench } from "../../../base/testing/bench.ts";
import { useSheet } from "../../testing/sheet-fixture.ts";

const { inPage, at, bench, calls, press, textOf, focused, answer, open, choose } = useSheet(() =>
  startPageBench({ entry: "settings/testing/entry.ts" }),
);
/**
 * The same button names occur in several rows, so the search is narrowed to the row of one preset.
 */
const rowButton = (id: string, name: string) => at(`[data-preset-id=${id}]`).getByRole("button", { name });

/**
 * Two models that differ in what the tests need: the first is active and has markup in its label,
 * the second has a locked key and no address given here.
 */
async function openWithModels(): Promise<void> {
  await inPage((base) =>
    Object.assign(base.main.models, {
      activePresetId: "custom-a",
      presets: [
        base.preset("custom-a", {
          label: "<b>A</b>",
          model: "a-1",
          baseUrl: "https://a.test",
          apiKeySet: true,
        }),
        base.preset("custom-b", { label: "B", model: "b-1", apiKeyLocked: true }),
      ],
    }),
  );
  await open("model");
}

/**
 * The spaces around the name are there to be trimmed. The key is filled last, so the focus is in a
 * field of this form and a following Enter submits it.
 */
async function typeEndpoint(): Promise<void> {
  await open("model");
  await at("#modelAdvancedBlock > summary").click();
  await at("#modelCustomId").fill(" small-1 ");
  await at("#modelCustomBaseUrl").fill("https://own.test/v1");
  await at("#modelCustomApiKey").fill("secret");
}

test("a provider's model is added once, becomes the current one, and its key leaves the page", async () => {
  await open("model");
  await choose("modelCatalogProvider", "south");
  await textOf("#modelCatalogBlock a").toBe("Create a key at keys.south.test");
  await choose("modelCatalogModel", "s-2");
  // Without a model and a service, these would lead nowhere.
  expect(await at("#modelPresetSelect, #modelDiagnoseRestoreBtn, #modelApiOverrideBlock").count()).toBe(0);
  // Clicked with the key still empty: the form has to tell this itself, as the recorded calls at
  // the end confirm.
  await at("#modelCatalogAddBtn").click();
  await textOf("#modelCatalogStatus").toContain("The key is missing");

  // Holding the answer keeps the check running, so that its label can be seen and the second Enter
  // falls into it.
  await inPage((base) => base.hold("saveCustomModel"));
  await at("#modelCatalogKey").fill(" secret ");
  await press("Enter");
  await textOf("#modelCatalogAddBtn").toBe("Checking…");
  await press("Enter");
  await inPage((base) => base.release());
  await textOf("#modelPresetSelectCustomButton").toBe("South · s-2");
  // One entry proves two things: neither the click without a key nor the Enter during the check
  // sent a request. The key also arrives without its spaces.
  expect(await calls("saveCustomModel")).toEqual([
    [
      {
        label: "South",
        model: "s-2",
        baseUrl: "https://south.test/v1",
        apiKey: "secret",
        protocol: "openai",
      },
    ],
  ]);
  expect(await at("#modelCatalogKey").inputValue()).toBe("");
  expect(await inPage((base) => base.told)).toContain("models");
});

// The last column lists the fields to be marked as invalid; it is empty where no field is at
// fault. "HTTP_418" has no sentence of its own, so the general one is shown with the code.
test.each([
  ["MODEL_ADDRESS_WRONG", "Check the address", ["modelCustomBaseUrl"]],
  ["MODEL_KEY_REFUSED", "Check the key", ["modelCustomApiKey"]],
  ["MODEL_NAME_UNKNOWN", "Check the model's name", ["modelCustomId"]],
  ["KEY_STORE_UNAVAILABLE", "Unlock it and save again", []],
  ["BUSY", "once no task is running", []],
  ["HTTP_418", "This could not be saved. Try again. (HTTP_418)", []],
])("the refusal %s is told below the form, which keeps what was typed", async (error, words, marked) => {
  await answer("saveCustomModel", { ok: false, error });
  await typeEndpoint();
  await press("Enter");
  await textOf("#modelCustomStatus").toContain(words);
  // All marked fields of the page are collected, so a mark on a wrong field fails the test as
  // well.
  expect(await at("[aria-invalid]").evaluateAll((fields) => fields.map(({ id }) => id))).toEqual(marked);
  expect(await at("#modelCustomApiKey").inputValue()).toBe("secret");
  // A model whose save was refused must not be made the active one.
  expect(await calls("setActiveModel")).toEqual([]);
});

// The empty key is refused in the form, the other by the main process; both faults must go once
// the other form has succeeded.
test.each([
  ["", "The key is missing"],
  ["secret", "Unlock it and save again"],
])(
  "that one form could not save the key “%s” is no longer told once another has saved one",
  async (key, fault) => {
    // The answer depends on the model's name: "small-1" from the custom form is saved, and the
    // model of the catalogue form is refused.
    await inPage((base) => {
      base.main.answers.saveCustomModel = (values) =>
        (values as CustomModelInput).model === "small-1"
          ? base.usual.saveCustomModel(values)
          : { ok: false, error: "KEY_STORE_UNAVAILABLE" };
    });
    await typeEndpoint();
    await at("#modelCatalogKey").fill(key);
    await press("Enter");
    await textOf("#modelCatalogStatus").toContain(fault);
    await at("#modelCustomAddBtn").click();
    await textOf(".model-row .settings-pill").toBe("In use");
    // The save happened in the other form, so this status can only have been cleared through what
    // the two share.
    expect(await at("#modelCatalogStatus").innerText()).toBe("");
  },
);

test("without a key store the key is kept in the clear, once the user has read what that means", async () => {
  await inPage((base) => {
    // Refuses until the flag for saving in the clear is sent, so the test can pass only by way of
    // the offer.
    base.main.answers.saveCustomModel = (values) =>
      (values as CustomModelInput).withoutEncryption
        ? base.usual.saveCustomModel(values)
        : { ok: false, error: "KEY_STORE_UNAVAILABLE" };
  });
  await typeEndpoint();
  await press("Enter");
  const offer = at("#modelAdvancedBlock").getByRole("button", { name: "Save without encryption" });
  await textOf("#modelAdvancedBlock").toContain("Every program that you run could read it too");
  // An attempt that fails for another reason must take the offer away, or it would stand beside a
  // fault that it does not solve.
  await at("#modelCustomId").fill("");
  await press("Enter");
  await expect.poll(() => offer.count()).toBe(0);
  await at("#modelCustomId").fill("small-1");
  await press("Enter");
  await offer.click();
  await textOf(".model-row .settings-pill").toBe("In use");
  // Three calls for four submissions: the one with an empty name was stopped in the form. The flag
  // comes only with the last, after the click on the offer.
  expect(await calls("saveCustomModel")).toMatchObject([
    [{ apiKey: "secret" }],
    [{ apiKey: "secret" }],
    [{ withoutEncryption: true }],
  ]);
});

test("a model at an address that does not answer is saved, and stays open to be mended", async () => {
  await inPage((base) => {
    // The save succeeds as usual, but reports that the check is still open. Only adding is
    // changed; the later update gets the ordinary answer and so closes the form.
    base.main.answers.saveCustomModel = (values) => ({
      ...base.usual.saveCustomModel(values),
      probeDeferred: true,
      probeWarning: "MODEL_ADDRESS_UNREACHABLE",
    });
  });
  await typeEndpoint();
  await press("Enter");
  await textOf("#modelCustomStatus").toMatch(/saved, but could not be checked\. Nothing can be reached/);
  await textOf(".model-row .settings-pill").toBe("In use");
  // The focus was in the form when it was sent, so it goes to the address, the likely thing to
  // mend.
  await focused().toBe("modelCustomBaseUrl");
  await at("#modelCustomBaseUrl").fill("https://right.test/v1");
  await press("Enter");
  await textOf("#modelCustomList").toContain("https://right.test/v1");
  // The form has folded, and the focus must not be lost with its fields; it moves to the select of
  // the active model.
  await focused().toBe("modelPresetSelectCustomButton");
  expect(await calls("saveCustomModel")).toHaveLength(1);
  // The key was not typed a second time: it stayed in the draft and goes along to the new address.
  // The id shows that the saved model is updated, not added again.
  expect(await calls("updateCustomModel")).toMatchObject([
    ["custom-small-1", { baseUrl: "https://right.test/v1", apiKey: "secret" }],
  ]);
  expect(await at("#modelCustomApiKey").inputValue()).toBe("");
});

test("a refusal that comes after the sheet was closed is still told", async () => {
  await inPage((base) => {
    base.usual.saveCustomModel = () => ({ ok: false, error: "MODEL_KEY_REFUSED" }) as never;
    // The answer is held until Escape has closed the sheet; the refusal then has no form to appear
    // in and must come as a toast.
    base.hold("saveCustomModel");
  });
  await typeEndpoint();
  await press("Enter");
  await press("Escape");
  await inPage((base) => base.release());
  await textOf(".toast-error").toContain("Check the key");
});

test("an edit outlasts a new list, another page and a change of language, but not its model", async () => {
  await openWithModels();
  // The markup must show up as plain characters. The names of the two rows are joined by "|" here.
  await textOf(".model-row .settings-row-name").toBe("<b>A</b>|B");
  await textOf("[data-preset-id=custom-b]").toContain("Unlock the password store");
  await rowButton("custom-a", "Edit").click();
  await focused().toBe("modelCustomLabel");
  await at("#modelCustomLabel").fill("Renamed");
  // The pushed overview redraws the page, which must take neither the focus nor the typed label.
  await bench().push("onModelsChanged", await inPage((base) => base.main.models));
  await focused().toBe("modelCustomLabel");
  // Leaving the page removes its elements, so the label can come back only from the draft.
  await open("general");
  await open("model");
  // The texts must change while the draft stays; the button still says "save", so the form is
  // still editing.
  await inPage((base) => base.setLocale("zh-CN"));
  await textOf("#modelCustomAddBtn").toBe("保存");
  await inPage((base) => base.setLocale("en"));
  await at("#modelCustomAddBtn").click();
  await textOf(".model-row .settings-row-name").toContain("Renamed");
  // An empty key means that none was typed. The context window is absent altogether, because the
  // preset had none and the field is empty.
  expect(await calls("updateCustomModel")).toEqual([
    [
      "custom-a",
      { label: "Renamed", model: "a-1", baseUrl: "https://a.test", protocol: "openai", apiKey: "" },
    ],
  ]);

  // Deleting a model other than the edited one must leave the form alone, so the button still
  // reads "Save". Deleting the edited one turns it back into an empty form for a new model.
  await rowButton("custom-b", "Edit").click();
  await rowButton("custom-a", "Delete").click();
  await textOf(".model-row .settings-row-name").toBe("B");
  await textOf("#modelCustomAddBtn").toBe("Save");
  await rowButton("custom-b", "Delete").click();
  await textOf("#modelCustomAddBtn").toBe("Add model");
  expect(await at("#modelCustomLabel").inputValue()).toBe("");
});

test("while a turn runs nothing is sent, and a switch that fails shows the active model again", async () => {
  await openWithModels();
  await inPage((base) => Object.assign(base.main, { isRunning: true }));
  // The choice is refused before sending, yet the select had already moved to it and must return
  // to the active model.
  await choose("modelPresetSelect", "custom-b");
  await rowButton("custom-b", "Delete").press("Enter");
  await textOf("#modelPresetSelectCustomButton").toBe("<b>A</b> · a-1");
  expect([await calls("setActiveModel"), await calls("deleteCustomModel")]).toEqual([[], []]);

  await inPage((base) => Object.assign(base.main, { isRunning: false }));
  // Now the request does go out and is refused by the main process, the other way in which a
  // switch can fail.
  await answer("setActiveModel", { ok: false, error: "NOT_FOUND" });
  await rowButton("custom-b", "Use").press("Enter");
  await textOf(".toast-error").toContain("The current model could not be changed");
  await textOf("#modelPresetSelectCustomButton").toBe("<b>A</b> · a-1");
});

test("another connection shows only a hint of its key", async () => {
  await openWithModels();
  // The block for the connection lies within the advanced one, so the outer fold has to be opened
  // first.
  await at("#modelAdvancedBlock > summary").click();
  await at("#modelApiOverrideBlock > summary").click();
  await at("#modelApiBaseUrl").fill("https://gate.test ");
  await at("#modelApiKey").fill("sk-123456789");
  await press("Enter");
  // The hint comes with the stored values, and the field itself is empty again: the typed key is
  // gone from the page after saving.
  await textOf("#modelApiOverrideBlock").toContain("Stored key: sk-…89");
  expect(await at("#modelApiKey").inputValue()).toBe("");
  await at("#modelApiResetBtn").click();
  // The space after the address is trimmed. For the reset only the mode is compared, though the
  // call carries the other values too.
  expect(await calls("setModelApiGateway")).toMatchObject([
    [{ mode: "custom", baseUrl: "https://gate.test", apiKey: "sk-123456789" }],
    [{ mode: "builtin" }],
  ]);
});

// One case for each outcome: ready, restored but not ready, and refused. "ODD" has no sentence, so
// the code itself must appear in the text.
test.each([
  [{ modelConfigReady: true, diagnostics: { wasCustomPreset: true } }, "success", "Your own models are kept"],
  [{ modelConfigReady: false, modelConfigError: "ODD" }, "warning", "could not be fetched: ODD"],
  [{ ok: false, error: "BUSY" }, "error", "could not be restored"],
])("going back to the service's default, answered with %j", async (result, kind, words) => {
  // With the service in charge the button is drawn even though there are no models.
  const overview = await inPage((base) => Object.assign(base.main.models, { managedByService: true }));
  // `result` is spread last, so that the refusal in the third case replaces the `ok: true` at the
  // front.
  await answer("diagnoseAndRestoreDefaultModel", { ok: true, ...overview, ...result });
  await open("model");
  await at("#modelDiagnoseRestoreBtn").click();
  await textOf(`#modelDiagnoseRestoreStatus .is-${kind}`).toContain(words);
});
