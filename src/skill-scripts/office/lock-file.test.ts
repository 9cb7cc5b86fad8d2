/*
 * Locks workbooks with a password found in the user's own words, and opens the results with a
 * separate decryption, so that lockFile is not checked by its own code. The words mark the
 * password's place with `***`, the signs give its first and last character, and
 * TOVIX_PASSWORD_TEXT carries the user's text. Two tables cover passwords that are found and
 * requests that must leave no file. The last test takes one workbook through locking, reading,
 * changing and unlocking, each step using the file of an earlier one.
 */
import { createDecipheriv, createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Reader } from "@kenjiuno/msgreader/lib/Reader.js";
import JSZip from "jszip";
import { expect, test, vi } from "vitest";
import { readDocument } from "../../main/documents/extractor/read-document.ts";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { convertDocument } from "./convert-document.ts";
import { lockFile } from "./lock-file.ts";
import { setCells } from "./sheets/set-cells.ts";
import { madeWorkbook } from "./testing/made-workbook.ts";

const hashOf = (...parts: Uint8Array[]) => createHash("sha512").update(Buffer.concat(parts)).digest();
const number = (value: number) => Buffer.from(new Uint32Array([value]).buffer);

/** As Office opens it. Null with a wrong password. */
function opened(file: string, password: string): Buffer | null {
  // A Buffer can be a view into a larger shared pool. The copy has a buffer of its own that holds
  // the file's bytes alone.
  const reader = new Reader(new Uint8Array(readFileSync(file)).buffer);
  reader.parse();
  const [info = "", body = new Uint8Array()] = ["EncryptionInfo", "EncryptedPackage"].map((name) =>
    Buffer.from(reader.rootFolder().readFile(name) ?? []),
  );
  const valuesOf = (name: string) =>
    Array.from(`${info}`.matchAll(new RegExp(`${name}="([^"]+)"`, "g")), ([, value = ""]) =>
      Buffer.from(value, "base64"),
    );
  // Document order matters here: the first salt goes into the pieces of the package, the second
  // into the password's hash and the three values encrypted under it.
  const [salt = body, ownSalt = body] = valuesOf("saltValue");
  // With automatic padding on, `final` could throw for a wrong key, where `opened` has to return
  // null. Leftover bytes are cut off by the stored length instead.
  const decrypted = (value: Uint8Array, key: Uint8Array, start: Uint8Array) => {
    const decipher = createDecipheriv("aes-256-cbc", key, start.subarray(0, 16)).setAutoPadding(false);
    return Buffer.concat([decipher.update(value), decipher.final()]);
  };
  let hash = hashOf(ownSalt, Buffer.from(password, "utf16le"));
  // The round's number goes before the last hash, and each round needs the one before it, so
  // neither order can change.
  for (let round = 0; round < 100_000; round += 1) hash = hashOf(number(round), hash);
  const [proof = body, proofHash, key] = (
    [
      ["encryptedVerifierHashInput", "fea7d2763b4b9e79"],
      ["encryptedVerifierHashValue", "d7aa0f6d3061344e"],
      ["encryptedKeyValue", "146e0be7abacd0d6"],
    ] as const
  ).map(([name, purpose]) =>
    decrypted(valuesOf(name)[0] ?? body, hashOf(hash, Buffer.from(purpose, "hex")).subarray(0, 32), ownSalt),
  );
  // A wrong password still decrypts to bytes, so only the match between the proof's hash and the
  // stored hash tells that the key is right.
  if (!key || !proofHash?.equals(hashOf(proof))) return null;
  const pieces: Buffer[] = [];
  // The first 8 bytes hold the length, and each piece of 4096 bytes has its own start: the piece
  // at 8 is number 0, the one at 4104 is number 1.
  for (let at = 8; at < body.length; at += 4096)
    pieces.push(decrypted(body.subarray(at, at + 4096), key, hashOf(salt, number((at - 8) / 4096))));
  return Buffer.concat(pieces).subarray(0, Buffer.from(body).readUInt32LE());
}

async function desk() {
  const cwd = scratchFolder();
  const zip = new JSZip();
  // JSZip does not compress by default, so these 20,000 characters keep their size and the locked
  // package has several pieces to put together.
  zip.file("[Content_Types].xml", "<Types/>").file("a.txt", "Bonus 300 ".repeat(2000));
  writeFileSync(path.join(cwd, "a.xlsx"), await zip.generateAsync({ type: "uint8array" }));
  const lock = async (words: string, signs: string, text: string | undefined) => {
    const env = { TOVIX_PASSWORD_TEXT: text };
    const { stdout } = await runCommand(lockFile, { cwd, env, args: ["a.xlsx", "b.xlsx", words, signs] });
    return stdout;
  };
  return { cwd, lock, made: path.join(cwd, "b.xlsx"), source: path.join(cwd, "a.xlsx") };
}

const FOR_THE_TOWN = "再弄份带密码的总表我拷U盘给镇里，密码青石沟2027，别把需核实那页带上";

// The signs decide where the words fit twice. After the first "password " in the third row, the
// gap would be "please, password qsg2027", which does not begin with q; after the second it is
// "qsg2027", which fits `q***7`.
test.each([
  ["密码***，别把需核实那页带上", "青***7", FOR_THE_TOWN, "青石沟2027"],
  ["密码***，别忘了", "h***6", "密码设成 old1\n补贴名单 密码 hz-2026，别忘了\n好的", "hz-2026"],
  ["password ***, thanks", "q***7", "Lock it with a password please, password qsg2027, thanks", "qsg2027"],
  ["with the password ***", "S***!", "Lock it with the  password Sommer24!", "Sommer24!"],
  ['is "***".', "f***s", 'The password is "four blue cats".', "four blue cats"],
  ["***", "f***.", "Lock it\nfour blue cats.\nYes, please", "four blue cats."],
  ["***", "天***7", "加个密码\n天天向上7\n好的", "天天向上7"],
])("%s and %s name the password in the user's words", async (words, signs, text, password) => {
  const { cwd, lock, made, source } = await desk();
  const said = await lock(words, signs, text);
  const { ok, note } = JSON.parse(said);
  expect(ok).toBe(true);
  expect(note).toContain("a.xlsx itself still opens without a password");
  expect(note).toContain("saved versions, in the folder `.tovix-work` of the workspace, still open");
  expect(said).not.toContain(password);
  expect(opened(made, `${password}1`)).toBeNull();
  // Equal bytes also prove that the length was stored correctly and no padding is left at the end.
  expect(opened(made, password)).toEqual(readFileSync(source));
  const { stdout } = await runCommand(convertDocument, { cwd, args: ["b.xlsx", "b.pdf"] });
  expect(JSON.parse(stdout)).toMatchObject({ error: "LOCKED" });
});

// PASSWORD_UNCLEAR is for more than one fit: `p***7` matches both "panda7" and "please, password
// panda7", and `S***4` both "Sommer24" and "Sommer24 is for room 14". In the first row the gap
// begins with 是 and not with 青, so nothing is found.
test.each([
  [
    "密码***，谢谢",
    "青***7",
    "密码是青石沟2027，谢谢",
    "PASSWORD_NOT_FOUND",
    "up to the password on both sides",
  ],
  ["密码***", "h***6", "密码hz2026只有老板能看", "PASSWORD_NOT_FOUND", "up to the password on both sides"],
  [
    "the password Sommer-24",
    "S***4",
    "Take the password Sommer-24",
    "PASSWORD_NOT_FOUND",
    "Copy the words as",
  ],
  ["password ***", "S***4", "Lock it, please", "PASSWORD_NOT_FOUND", "ask for one"],
  [
    "password ***",
    "S***4",
    "The password Sommer24 is for room 14",
    "PASSWORD_UNCLEAR",
    "Copy more of the words",
  ],
  ["password ***,", "p***7", "With password please, password panda7, now", "PASSWORD_UNCLEAR", "Copy more"],
  [
    "is ***",
    "S***4",
    "a.xlsx: it is Sommer24\nb.xlsx: it is Samba4",
    "PASSWORD_UNCLEAR",
    "in a message of its own",
  ],
  ["password ***", "Sommer24", "The password Sommer24", "USAGE", "FIRST_SIGN***LAST_SIGN"],
  // A script of the agent's has run it.
  ["password ***", "S***4", undefined, "NOT_NAMED", "a command of its own"],
])("%s and %s lock nothing in %s", async (words, signs, text, error, advice) => {
  const { lock, made } = await desk();
  expect(JSON.parse(await lock(words, signs, text))).toMatchObject({
    error,
    message: expect.stringContaining(advice),
  });
  expect(existsSync(made)).toBe(false);
});

test("with the password that the user names, a locked workbook is read and changed, and stays locked", async () => {
  const columns = [{ header: "Name" }, { header: "Paid" }];
  const { cwd } = await madeWorkbook([{ name: "Fees", columns, rows: [["Ann Lee", "no"]] }]);
  const run = async (command: typeof lockFile, ...args: string[]) =>
    JSON.parse(
      (await runCommand(command, { cwd, args, env: { TOVIX_PASSWORD_TEXT: "Use Sommer-24!" } })).stdout,
    );
  await run(lockFile, "a.xlsx", "b.xlsx", "Use ***", "S***!");
  const locked = path.join(cwd, "b.xlsx");
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "Fees!B2": "yes" }));
  // `readDocument` gets no password as an argument, so the stub sets the user's text for this
  // process. The outcome of `setCells` is expected to follow the stub too, though `run` passes the
  // same text each time.
  vi.stubEnv("TOVIX_PASSWORD_TEXT", "winter");
  await expect(readDocument(locked)).rejects.toThrow("tell them that it is a wrong one");
  expect(await run(setCells, "b.xlsx", "c.json")).toMatchObject({ error: "LOCKED" });

  vi.stubEnv("TOVIX_PASSWORD_TEXT", "It opens with Sommer-24!, as always\nWho?");
  expect((await readDocument(locked)).text).toContain("| Ann Lee | no |");
  expect(await run(setCells, "b.xlsx", "c.json")).toMatchObject({ ok: true });
  // It is read without an unlocked copy on the disk.
  vi.stubEnv("TMPDIR", path.join(cwd, "nowhere"));
  // TMPDIR names a folder that does not exist, so a temporary copy written there would fail.
  expect((await readDocument(locked)).text).toContain("| Ann Lee | yes |");
  expect(opened(locked, "Sommer-24!")).not.toBeNull();
  const { note } = await run(lockFile, "b.xlsx", "c.xlsx", "Use ***", "S***!");
  expect(note).toContain("b.xlsx itself still opens with its old password");
  // Without words and signs the copy is written unlocked. Words without signs, as in the last
  // line, are a USAGE error.
  expect(await run(lockFile, "b.xlsx", "open.xlsx")).toMatchObject({
    note: expect.stringContaining("without"),
  });
  // With the stubs gone, the copy has to open with no password text from them.
  vi.unstubAllEnvs();
  expect((await readDocument(path.join(cwd, "open.xlsx"))).text).toContain("| Ann Lee | yes |");
  expect(await run(lockFile, "a.xlsx", "d.xlsx", "Use ***")).toMatchObject({ error: "USAGE" });
});
