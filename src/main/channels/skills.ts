/*
 * Offers the installed skills and each conversation's selection of them to the page. Changes to
 * what is installed go through one helper, which hands the work to the engine so that runners
 * reload their skills. A conversation's own selection takes another path: it is normalized, stored
 * with the session, and then that session's runner is ended. Reads go straight to the skill
 * manager.
 */
import { z } from "zod";
import { assistantMembers, type Refusal } from "../../shared/channels/index.ts";
import { anyRunnerBusy } from "../runtime/index.ts";
import type { SkillManager } from "../skills/index.ts";
import { unpackPackSkills } from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { dialogTexts } from "./dialog-texts.ts";
import { fields, flag, optionalText, serve, text } from "./serve.ts";

export interface SkillChannelContext extends ChannelContext {
  readonly skills: SkillManager;
}

const BUSY: Refusal<"BUSY"> = { ok: false, error: "BUSY" };
const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };
const NO_SESSION_ID: Refusal<"SESSION_ID_REQUIRED"> = { ok: false, error: "SESSION_ID_REQUIRED" };
/** Which skills are installed, and which of them a conversation has. None changes under a running turn. */
export function registerSkillChannels({
  shell,
  projects,
  sessions,
  engine,
  turns,
  skills,
}: SkillChannelContext): void {
  const { channels, dialogs } = shell;
  const members = assistantMembers;
  const oneSkill = [fields({ id: text })] as const;
  // Wraps a change so that the engine decides how it fits in with its runners. The work is passed
  // as a function and must not be started beforehand, or it would run outside that control.
  const change = <Answer extends { readonly ok: boolean }>(work: () => Answer | Promise<Answer>) =>
    engine.withRunnerChange(work, { liveEnv: false, reloadSkills: true });

  serve(channels, members.listSkills, []).with(() => ({ ok: true, skills: skills.listSkillsPublic() }));
  serve(channels, members.setSkillEnabled, [fields({ id: text, enabled: flag })]).with(({ id, enabled }) =>
    change(() => skills.setSkillEnabled(id, enabled)),
  );
  serve(channels, members.refreshSkills, []).with(() => change(() => skills.refreshSkillsConfig()));
  serve(channels, members.restoreBundledSkill, oneSkill).with(({ id }) =>
    change(() => skills.restoreBundledSkill(id)),
  );
  // The manager gets a function and not a value, so it can ask about busy runners at the moment it
  // needs to know.
  serve(channels, members.checkSkillUpdates, []).with(() =>
    skills.checkRegistryUpdates(() => anyRunnerBusy(engine.pool)),
  );
  serve(channels, members.installSkill, [fields({ id: text, version: optionalText })]).with(
    ({ id, version }) => change(() => skills.installFromRegistry(id, version)),
  );
  // An update is an install from the registry with no version named.
  serve(channels, members.updateSkill, oneSkill).with(({ id }) =>
    change(() => skills.installFromRegistry(id)),
  );
  serve(channels, members.uninstallSkill, oneSkill).with(({ id }) =>
    change(() => skills.uninstallRemoteSkill(id)),
  );
  serve(channels, members.importWorkspaceSkill, []).with(async () => {
    // Asked before the dialog opens, so that the user does not pick a file for an import that is
    // refused anyway.
    if (anyRunnerBusy(engine.pool)) return BUSY;
    const project = projects.getActive();
    if (!project) return { ok: false, error: "NO_PROJECT" };
    const filters = [{ name: "ZIP", extensions: ["zip"] }];
    // A dialog that answers null or undefined becomes an empty list, which leaves source undefined
    // and ends as canceled. Of several chosen paths, the first alone is imported.
    const [source] =
      (await dialogs.open({ ...dialogTexts().importSkill, files: true, folders: true, filters })) ?? [];
    return source
      ? change(() => skills.importWorkspaceSkill(source, project.id, unpackPackSkills))
      : { ok: false, canceled: true };
  });

  serve(channels, members.applySkillPreset, oneSkill).with(({ id }) =>
    change(() => skills.applySkillPreset(id)),
  );
  serve(channels, members.getSkillPresetGuide, []).with(() => ({
    ok: true,
    guide: skills.getSkillPresetGuideState(),
  }));
  serve(channels, members.setSkillPresetGuideStatus, [fields({ status: text })]).with(({ status }) =>
    skills.setSkillPresetGuideStatus(status),
  );

  // Serves both as the handler for reading and as the answer after a change, so the page gets the
  // same shape from either.
  const skillsOf = (sessionId: string) => {
    if (!sessionId) return NO_SESSION_ID;
    const session = sessions.findById(sessionId);
    return session
      ? ({ ok: true, sessionId, ...skills.listSkillsForSessionPublic(session) } as const)
      : NOT_FOUND;
  };
  serve(channels, members.getSessionSkills, [text]).with(skillsOf);
  const selection = fields({ sessionId: text, enabledSkillIds: z.array(z.string()).readonly().nullish() });
  serve(channels, members.setSessionSkills, [selection]).with(({ sessionId, enabledSkillIds }) => {
    const session = sessions.findById(sessionId);
    // Lets skillsOf pick the refusal: an empty id gives SESSION_ID_REQUIRED, an unknown one
    // NOT_FOUND.
    if (!session) return skillsOf(sessionId);
    // Must come before the selection is stored, since the runner is ended further down and a turn
    // at work would lose it.
    if (turns.isAtWork(sessionId)) return BUSY;
    const chosen = skills.normalizeSessionSkillSelection(enabledSkillIds ?? null, session.projectId);
    // When nothing was stored, the runner is left running.
    if (!sessions.setEnabledSkillIds(sessionId, chosen)) return NOT_FOUND;
    // The next turn gets a runner with the new selection, and a guide that lists it.
    engine.pool.terminateSession(sessionId);
    // Read again after the change, so the page sees the stored selection and not the ids it sent.
    return skillsOf(sessionId);
  });
}
