/*
 * Drives the settings sheet in a page, with the answers of the main process faked, and checks both
 * what the user sees and what is sent. A fixed reply is set with `answer`; where the reply depends
 * on the address, the order or earlier saves, a function is put into the page with `inPage`. The
 * recorded `calls` then show the arguments of each request. The mail tests set the account list
 * before they open the page, which starts out from it.
 */
import { expect, test } from "vitest";
import { startPageBench } from "../../../base/testing/bench.ts";
import { useSheet } from "../../testing/sheet-fixture.ts";

const { inPage, at, calls, textOf, answer, open, press } = useSheet(() =>
  startPageBench({ entry: "settings/testing/entry.ts" }),
);

test("the password goes to the servers of its own address, or to those that were typed", async () => {
  await answer("listMailAccounts", { ok: true, accounts: [] });
  await answer("saveMailAccount", { ok: true });
  // The answer for the mistyped address arrives after that for the corrected one.
  await inPage((base) => {
    // Holds back the answer for typo.test until the look-up of a later address lets it go. The
    // timeout lets that later answer return first, so the stale one arrives last and must change
    // nothing.
    const held: (() => void)[] = [];
    base.main.answers.autodiscoverMailAccount = async (address: string) => {
      const domain = address.split("@")[1];
      if (domain === "typo.test") await new Promise<void>((resolve) => held.push(resolve));
      else setTimeout(() => held[0]?.());
      const server = (name: string) => ({ host: `${name}.${domain}`, port: 993, secure: true });
      // Only http and https addresses become a link, so this one must show its tip without any;
      // the count of 0 below checks that.
      const guidance = { id: "yahoo", text: "", url: "file:///Applications/Evil.app" };
      return {
        ok: true,
        config: { imap: server("imap"), smtp: server("smtp"), secretKind: "app-password", guidance },
      };
    };
  });
  await open("connectors");
  await at("#connectorManualServerBtn").click();
  await at("#connectorSmtpHost").fill("relay.firm.test");
  // The digits of 587 in Arabic script. The save must send them as the number 587, not as the -1
  // that stands for an unreadable port.
  await at("#connectorSmtpPort").fill("٥٨٧");
  await at("#connectorSenderName").fill("Ann Lee");
  // Filling the password takes the focus from the address, which starts the look-up. The last
  // address comes twice, to show that it is asked for only once.
  for (const address of ["ann@typo.test", "ann@firm.test", "ann@firm.test"]) {
    await at("#connectorAccountEmail").fill(address);
    await at("#connectorAccountSecret").fill("walnut");
  }
  await textOf("#connectorAutoGuidance").toContain("Yahoo wants an app password.");
  expect(await at("#connectorAutoGuidance a").count()).toBe(0);
  await press("Enter");
  await textOf("#connectorSettingsStatus").toBe("The account was saved.");
  // The receiving server is the one found for firm.test, while the typed relay stands above the
  // found smtp.firm.test.
  expect(await calls("saveMailAccount")).toMatchObject([
    [
      {
        secret: "walnut",
        senderName: "Ann Lee",
        imap: { host: "imap.firm.test" },
        smtp: { host: "relay.firm.test", port: 587 },
      },
    ],
  ]);
  // One for typo.test and one for firm.test: the repeated address and the save itself reuse the
  // look-up that is already there.
  expect(await calls("autodiscoverMailAccount")).toHaveLength(2);
  expect(await at("#connectorAccountSecret").inputValue()).toBe("");
  await at("#connectorAccountEmail").fill("li@other.test");
  await at("#connectorAccountSecret").focus();
  // The save has dropped the typed relay.firm.test, so the server found for the new domain shows
  // instead. Were it kept, the next password would go to the relay of the first account.
  await expect.poll(() => at("#connectorSmtpHost").inputValue()).toBe("smtp.other.test");
  expect(await at("#connectorSenderName").inputValue()).toBe("");
});

test("typing replaces a server that was found while its field had the focus", async () => {
  await answer("listMailAccounts", { ok: true, accounts: [] });
  await inPage((base) => {
    base.main.answers.autodiscoverMailAccount = async () => {
      // The answer waits until the user is in the host field, so that the found name appears under
      // the cursor.
      while (document.activeElement?.id !== "connectorImapHost") await new Promise(requestAnimationFrame);
      const server = { host: "imap.firm.test", port: 993, secure: true };
      return { ok: true, config: { imap: server, smtp: server, source: "guess" } };
    };
  });
  await open("connectors");
  await at("#connectorManualServerBtn").click();
  await at("#connectorAccountEmail").fill("ann@firm.test");
  await at("#connectorImapHost").focus();
  await expect.poll(() => at("#connectorImapHost").inputValue()).toBe("imap.firm.test");
  // Types key by key at the selection, as a user does; `fill` would replace the value by itself
  // and pass even if the found name were not selected.
  await at("#connectorImapHost").pressSequentially("mail.firm.test");
  expect(await at("#connectorImapHost").inputValue()).toBe("mail.firm.test");
  await textOf("#connectorAutoGuidance").toContain("Receives from mail.firm.test");
});

test("an address that is saved again keeps its account, with its servers and its client", async () => {
  const server = { host: "mail.firm.test", port: 993, secure: true };
  const common = { label: "Work", account: "ann@firm.test", status: "connected" };
  // Both have the same address, so only the provider tells them apart: the form starts with
  // imap-smtp and must find `a`, and `b` only once gmail is chosen.
  const accounts = [
    { ...common, id: "a", provider: "imap-smtp", authType: "password", imap: server, smtp: server },
    { ...common, id: "b", provider: "gmail", authType: "oauth2" },
  ];
  await answer("listMailAccounts", { ok: true, accounts });
  // Without a found configuration, the servers in the save can only come from the saved account.
  await answer("autodiscoverMailAccount", { ok: false, error: "INVALID_EMAIL" });
  await answer("saveMailAccount", { ok: true });
  await open("connectors");
  // The capital letter differs from the saved address, which must still lead to account `a`.
  await at("#connectorAccountEmail").fill("Ann@firm.test");
  await at("#connectorAccountSecret").fill("walnut");
  await press("Enter");
  await textOf("#connectorSettingsStatus").toBe("The account was saved.");
  await at(".connector-account").nth(1).getByRole("button", { name: "Change" }).click();
  expect(await at("#connectorAccountEmail").inputValue()).toBe("ann@firm.test");
  await at("#connectorSaveAccountBtn").click();
  await expect
    .poll(() => calls("saveMailAccount"))
    .toMatchObject([[{ id: "a", secret: "walnut", imap: server }], [{ id: "b", provider: "gmail" }]]);
  // The client ID is not filled in for a saved account. An `oauth` with a blank one would replace
  // the stored client, so the whole part must be left out.
  expect((await calls("saveMailAccount"))[1]).not.toMatchObject([{ oauth: {} }]);
});

test("an account is tested when it is saved, and its form says what the test has found", async () => {
  const server = { host: "mail.firm.test", port: 993, secure: true };
  const account = { id: "a", label: "Work", account: "ann@firm.test", provider: "imap-smtp" };
  // The list gives this same status throughout, so the row reads as failed whatever the test
  // answers; the form's line is what shows the answer.
  const saved = { ...account, authType: "password", imap: server, smtp: server, status: "failed" };
  await answer("autodiscoverMailAccount", { ok: false, error: "INVALID_EMAIL" });
  await answer("listMailAccounts", { ok: true, accounts: [saved] });
  await answer("saveMailAccount", { ok: true });
  // The reason picks the last sentence below. The form puts its own sentence about the save in
  // front of the two that the test gives.
  await answer("testMailAccount", { ok: false, error: "CONNECTION_FAILED", reason: "unreachable" });
  await open("connectors");
  await at("#connectorAccountEmail").fill("ann@firm.test");
  await press("Enter");
  await textOf("#connectorSettingsStatus").toContain(
    "The account was saved. The test failed. The server does not answer.",
  );
  await textOf(".connector-account .settings-note").toContain("Connection failed");
  expect(await calls("testMailAccount")).toEqual([["a"]]);
});

test("a mistyped address is corrected in its account, with the password and the names that were typed", async () => {
  await answer("listMailAccounts", { ok: true, accounts: [] });
  await inPage((base) => {
    type Saved = { id?: string; account: string };
    // Stands in for the stored accounts, so that a save, its test and the reloaded list agree with
    // each other, as the form relies on the status in between.
    const stored = new Map<string, object>();
    base.main.answers.autodiscoverMailAccount = (address: string) => {
      const server = { host: `mail.${address.split("@")[1]}`, port: 993, secure: true };
      return { ok: true, config: { imap: server, smtp: server, source: "guess" } };
    };
    base.main.answers.listMailAccounts = () => ({ ok: true, accounts: [...stored.values()] });
    base.main.answers.saveMailAccount = (given: unknown) => {
      // An id is made only when the form sends none. The first account becomes `new-0`; a
      // correction must bring that id back, and the next account gets `new-1`.
      const { id = `new-${stored.size}`, ...account } = given as Saved;
      stored.set(id, { ...account, id, authType: "password", status: "untested" });
      return { ok: true };
    };
    base.main.answers.testMailAccount = (id: string) => {
      const saved = stored.get(id) as Saved;
      // Only the mistyped domain fails, and as unreachable rather than as a refused login, so the
      // form gives the password back.
      const isRight = !saved.account.endsWith("exampel.test");
      stored.set(id, { ...saved, status: isRight ? "connected" : "failed" });
      return isRight ? { ok: true } : { ok: false, error: "CONNECTION_FAILED", reason: "unreachable" };
    };
  });
  await open("connectors");
  await at("#connectorSenderName").fill("Ruth Keller");
  await at("#connectorAccountEmail").fill("ruth@exampel.test");
  await at("#connectorAccountSecret").fill("walnut");
  await press("Enter");
  // The typed password returns together with this line, so the correction must wait for it.
  await textOf("#connectorSettingsStatus").toContain("Is the email address spelt right?");
  await at("#connectorAccountEmail").fill("ruth@example.test");
  await press("Enter");
  // The account must be connected before the next address is typed, for until then that address
  // would count as another correction.
  await textOf(".connector-account .settings-note").toMatch(/^[^|]*ruth@example\.test · Connected$/);
  await textOf("#connectorSettingsStatus").toBe("The account was saved.");
  // This one works, so that the next address is another account.
  await at("#connectorAccountEmail").fill("ben@example.test");
  await at("#connectorAccountSecret").fill("hazel");
  await press("Enter");
  // The password was typed only once, before the failed test, and comes along with the id, while
  // the server follows the corrected domain.
  const corrected = { id: "new-0", secret: "walnut", imap: { host: "mail.example.test" } };
  await expect
    .poll(() => calls("saveMailAccount"))
    .toMatchObject([
      [{ account: "ruth@exampel.test" }],
      [{ ...corrected, account: "ruth@example.test", senderName: "Ruth Keller" }],
      [{ account: "ben@example.test", senderName: "", secret: "hazel" }],
    ]);
  // The first account is connected and was not chosen for a change, so the form has let go of it
  // and neither its id nor its sender name is sent.
  expect((await calls("saveMailAccount"))[2]).not.toMatchObject([{ id: "new-0" }]);
});

test("an account goes with its password only after a question", async () => {
  const account = { id: "a", label: "Work", account: "ann@firm.test", provider: "imap-smtp" };
  await answer("listMailAccounts", { ok: true, accounts: [account] });
  await answer("removeMailAccount", { ok: true });
  await open("connectors");
  const question = at("[role=alertdialog]");
  // The calls add up over both rounds: none after Cancel, so the single one at the end belongs to
  // Remove.
  for (const [choice, removed] of [
    ["Cancel", []],
    ["Remove", [["a"]]],
  ] as const) {
    await at(".connector-account").getByRole("button", { name: "Remove" }).click();
    await question.getByText("To use ann@firm.test again").waitFor();
    await question.getByRole("button", { name: choice }).click();
    // Else the next round could find the closing question instead of its own.
    await question.waitFor({ state: "detached" });
    await expect.poll(() => calls("removeMailAccount")).toEqual(removed);
  }
});

test("the reason for a refused save comes into sight, also below a long list", async () => {
  // Eight rows push the status line of the form below the visible part of the sheet.
  const accounts = [..."abcdefgh"].map((id) => ({ id, label: id, account: id, provider: "imap-smtp" }));
  await answer("listMailAccounts", { ok: true, accounts });
  await answer("saveMailAccount", { ok: false, error: "FAILED" });
  await open("connectors");
  await at("#connectorAccountSecret").press("Enter");
  // Runs inside the page, so it may use nothing from this file. The extra pixel allows for
  // fractions in the layout.
  const isInSight = (line: Element) =>
    line.getBoundingClientRect().bottom <=
    (line.closest(".settings-sheet")?.getBoundingClientRect().bottom ?? 0) + 1;
  await expect.poll(() => at("#connectorSettingsStatus p").evaluate(isInSight)).toBe(true);
});

test("says why a test failed, and keeps its rows when the list cannot be read", async () => {
  const account = {
    id: "a",
    label: "Work",
    account: "ann@firm.test",
    provider: "imap-smtp",
    status: "connected",
  };
  await answer("listMailAccounts", { ok: true, accounts: [account] });
  await open("connectors");
  await textOf(".settings-row-name").toBe("Work");
  // The list is read well at first; only the reload after the test fails.
  await answer("listMailAccounts", { ok: false, error: "FAILED" });
  // The reason goes before the server's own message, so its sentence is expected and not "No.".
  await answer("testMailAccount", { ok: false, error: "CONNECTION_FAILED", reason: "login", message: "No." });
  await at(".connector-account").getByRole("button", { name: "Test" }).click();
  await textOf(".connector-account .settings-status").toContain("refused the address or the password");
  // Waits until the failed reload is shown, since the row would be there before it in any case.
  await at(".settings-body [role=alert]").waitFor();
  await textOf(".settings-row-name").toBe("Work");
});

test("a web login that cannot be used does not read as saved, and a new password erases nothing", async () => {
  const credential = { id: "crm", domain: "crm.test", username: "ann", secretSet: false };
  await answer("listWebCredentials", { ok: true, credentials: [credential] });
  await answer("saveWebCredential", { ok: true, credential });
  await open("webLogins");
  await at("#webCredDomain").fill("crm.test");
  await at("#webCredPassword").fill("walnut");
  await press("Enter");
  await textOf("#webCredStatus").toContain("saved without its password. The system's password store");
  await textOf("#webCredentialsList .settings-note").toBe("ann · No password");

  // The whole call is searched as text, so even an empty `username` or `loginUrl` would be
  // noticed. Fields that were left blank must not be sent, or they would erase what is stored.
  expect(JSON.stringify(await calls("saveWebCredential"))).not.toMatch(/loginUrl|username/);

  const sealed = { ...credential, secretSet: true, loginUrl: "crm.test/login" };
  await answer("saveWebCredential", { ok: true, credential: sealed });
  await press("Enter");
  await textOf("#webCredStatus").toContain("cannot be used yet");
  await answer("saveWebCredential", {
    ok: true,
    credential: { ...sealed, loginUrl: "https://crm.test/login" },
  });
  await press("Enter");
  await textOf("#webCredStatus").toBe("The login was saved.");
  expect(await at("#webCredPassword").inputValue()).toBe("");
});
