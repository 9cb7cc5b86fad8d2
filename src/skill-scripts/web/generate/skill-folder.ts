import { access, copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { setting, type Terminal, writeJsonFile } from "../../base/index.ts";
import { claimSharedFolder } from "../login/index.ts";

const MANIFEST_FILE = "skill.manifest.json";
export const COPIED_SCRIPTS = [
  "execute_web_playbook",
  "autorun_web_task",
  "discover_contracts",
  "diff_contracts",
  "har_to_contracts",
  "frontend_source_intelligence",
  "compile_playbook",
  "playwright_runtime",
  "capture_session",
  "learn_auth_recipe",
  "learn_web_system",
  "finalize_web_system_learning",
].map((name) => `${name}.cjs`);

const INBOX = OPEN_DATA.skillInbox;

const standInInbox = () => path.join(tmpdir(), "tovix-learned-skills-inbox");

export interface SkillFiles {
  readonly manifest: object;
  /** By file name. A text is written as it is, a record as JSON, and null not at all. */
  readonly documents: Readonly<Record<string, string | object | null>>;
}

/** A root that ends in the id is the skill's folder already. */
export function skillFolderOf({ env, cwd }: Terminal, out: string, id: string): string {
  const userData = setting(env, "TOVIX_USER_DATA_DIR");
  const inbox = userData ? path.join(userData, INBOX) : standInInbox();
  const root = path.resolve(cwd, out || setting(env, "TOVIX_LEARNED_SKILLS_INBOX") || inbox);
  return path.basename(root) === id ? root : path.join(root, id);
}

/** All workspaces share the inbox, and learning may end while the user works in another. */
export async function noteWorkingFolder(skillFolder: string, { cwd }: Terminal): Promise<void> {
  const inbox = path.dirname(skillFolder);
  if (path.basename(inbox) !== INBOX) return;
  await mkdir(inbox, { recursive: true });
  await writeJsonFile(`${skillFolder}.origin.json`, { cwd });
}

/** The manifest comes last: a folder without one is not installed, whatever stopped the writing. */
export async function writeSkillFolder(folder: string, scriptsDir: string, files: SkillFiles): Promise<void> {
  await Promise.all(COPIED_SCRIPTS.map((name) => access(path.join(scriptsDir, name))));
  if (path.dirname(folder) === standInInbox()) await claimSharedFolder(standInInbox());
  await mkdir(path.join(folder, "scripts"), { recursive: true });
  await rm(path.join(folder, MANIFEST_FILE), { force: true });
  for (const [name, content] of Object.entries(files.documents)) {
    if (typeof content === "string") await writeFile(path.join(folder, name), content);
    else if (content) await writeJsonFile(path.join(folder, name), content);
  }
  for (const name of COPIED_SCRIPTS)
    await copyFile(path.join(scriptsDir, name), path.join(folder, "scripts", name));
  await writeJsonFile(path.join(folder, MANIFEST_FILE), files.manifest);
}
