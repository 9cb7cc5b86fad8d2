/*
 * Exercises the account store on a fixture with its own file and key store. The tests follow a
 * secret through saving, showing, correcting and removing an account, check the message for each
 * broken rule, and make sure that failures of the key store or the file cost no account.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { mailFixture } from "../mail-fixture.ts";

/**
 * A complete password account that the tests vary. The blanks around the secret and the port given
 * as text are there to be normalized.
 */
const ANN = {
  ...{ id: "a", provider: "imap-smtp", account: "ann@example.test", secret: " walnut " },
  ...{ imap: { host: "imap.example.test" }, smtp: { host: "smtp.example.test", port: "587", secure: false } },
};

test("seals the secret, shows it to nobody, and keeps it through a save without one", async () => {
  const { accounts, file } = mailFixture();
  await accounts.saveAccount(ANN);
  // The blank secret keeps the stored one because both hosts are unchanged. The label is one sign
  // longer than the limit of 80.
  const saved = await accounts.saveAccount({ ...ANN, secret: "", label: "x".repeat(81) });
  expect(saved).toMatchObject({
    label: "x".repeat(80),
    secretSet: true,
    imap: { port: 993 },
    smtp: { port: 587 },
  });
  expect(accounts.listAccountsPublic()).toEqual([saved]);
  expect(JSON.stringify(saved)).not.toContain("Protected");
  expect(readFileSync(file, "utf8")).not.toMatch(/walnut|d2FsbnV0/);
  // The secret comes back without the blanks it was typed with.
  expect((await accounts.getAccountWithSecret("a"))?.secret).toBe("walnut");
  expect([accounts.removeAccount("b"), accounts.removeAccount("a")]).toEqual([false, true]);
  // Removing an account must clear its sealed secret from the backup as well as from the file.
  expect(readFileSync(`${file}.bak`, "utf8")).not.toContain("secretProtected");
});

test("takes a corrected address into the account, but the stored password to no other server", async () => {
  const { accounts } = mailFixture();
  // No label was given, so this one is the address itself. Sent back with the corrected address,
  // it equals the former address and is replaced by the new one.
  const { label } = await accounts.saveAccount(ANN);
  const corrected = { ...ANN, label, account: "anna@example.test", secret: "" };
  expect(await accounts.saveAccount(corrected)).toMatchObject({ id: "a", label: "anna@example.test" });
  // One unknown host is enough to drop the stored password, though the SMTP server stays the same.
  const elsewhere = { ...corrected, imap: { host: "imap.other.test" } };
  await expect(accounts.saveAccount(elsewhere)).rejects.toThrow("secret is required");
  await accounts.saveAccount({ ...elsewhere, secret: "hazel" });
  expect((await accounts.getAccountWithSecret("a"))?.secret).toBe("hazel");
});

// Each change replaces a whole field of the account, so an endpoint given here keeps nothing of
// the original one.
test.each([
  [{ provider: " " }, "unsupported mail provider: (empty)"],
  [{ account: "ann@example" }, "mail account email is invalid"],
  [{ secret: " " }, "IMAP/SMTP account secret is required"],
  [{ imap: {} }, "imap host is required"],
  [{ smtp: { host: "smtp.example.test:465" } }, "smtp host must be a hostname, not a URL"],
  [{ imap: { host: "a", port: 1.5 } }, "imap port is invalid"],
  [{ imap: { host: "a", port: "soon" } }, "imap port is invalid"],
])("refuses %j", async (change, message) => {
  await expect(mailFixture().accounts.saveAccount({ ...ANN, ...change })).rejects.toThrow(message);
});

test("loses no account to a locked key store, a damaged file or one that cannot be read", async () => {
  const { accounts, keys, file, run } = mailFixture();
  await accounts.saveAccount(ANN);
  keys.locked = true;
  await expect(accounts.saveAccount({ ...ANN, id: "b" })).rejects.toThrow("Protected storage is unavailable");
  expect(await run("test")).toMatchObject({ error: "TEST_FAILED", reason: "keyStore" });
  keys.locked = false;
  // The JSON breaks off in the middle. The next save must still find the first account and add to
  // it.
  writeFileSync(file, '{"accounts": [');
  await accounts.saveAccount({ ...ANN, id: "c/d" });
  rmSync(file);
  // A folder in the file's place makes the save fail, yet the list must still name both earlier
  // accounts.
  mkdirSync(file);
  await expect(accounts.saveAccount({ ...ANN, id: "e" })).rejects.toThrow();
  expect(accounts.listAccountsPublic().map(({ id }) => id)).toEqual(["a", "c_d"]);
});
