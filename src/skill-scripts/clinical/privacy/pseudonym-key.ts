import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { link, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { type Environment, errorText, setting, writeWhole } from "../../base/index.ts";
import { CaseFailure } from "../case-command.ts";

const KEY_FILE = path.join(OPEN_DATA.clinicalKeys, "clinical-case-pseudonym.key");

export async function resolvePseudonymKey(salt: unknown, env: Environment): Promise<string> {
  try {
    return String(salt || "") || env.TOVIX_CASE_SALT || (await installationKey(env));
  } catch (error) {
    throw new CaseFailure(
      "PSEUDONYM_KEY_MISSING",
      `没有可用的假名密钥：请在输入中提供 salt，或设置 TOVIX_CASE_SALT。（${errorText(error)}）`,
    );
  }
}

/** Outside every workspace, so that no pack carries it. Never replaced: a new key would link to no stored case. */
async function installationKey(env: Environment): Promise<string> {
  const userData = setting(env, "TOVIX_USER_DATA_DIR");
  if (!userData) throw new Error("TOVIX_USER_DATA_DIR not set");
  const file = path.join(userData, KEY_FILE);
  if (!existsSync(file)) await createKeyFile(file);
  const key = (await readFile(file, "utf8")).trim();
  if (!key) throw new Error(`${file} holds no key`);
  return key;
}

/** A link appears whole or not at all, and fails when another run was first: both then read the same key. */
async function createKeyFile(file: string): Promise<void> {
  const draft = `${file}.${randomBytes(6).toString("hex")}`;
  await writeWhole(draft, randomBytes(32).toString("hex"), 0o600);
  try {
    await link(draft, file);
  } catch (error) {
    if (!existsSync(file)) throw error;
  } finally {
    await rm(draft, { force: true });
  }
}
