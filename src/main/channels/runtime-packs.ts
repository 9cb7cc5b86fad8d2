/*
 * Answers the page's requests about runtime packs: what is installed, installing and removing, the
 * folder they lie in, and checks before use. Arguments pass their schemas first, then go to the
 * installer or the pack functions. Whatever succeeds in changing the packs or their folder also
 * ends the idle runners, and the answer carries the outcome of that as `runnerRefresh`. Progress
 * of an installation goes another way, pushed to the page as the installer reports it.
 */
import { z } from "zod";
import { assistantMembers, type IpcResult, type RunnerRefresh } from "../../shared/channels/index.ts";
import type { ShellChannels, ShellDialogs } from "../../shell/index.ts";
import { errorMessage } from "../base/index.ts";
import type { EngineHost } from "../runtime/index.ts";
import {
  checkDependencyHealth,
  getRuntimePackLocation,
  type RuntimePackInstaller,
  type RuntimePackServices,
  resetRuntimePackLocation,
  setRuntimePackLocation,
} from "../runtime-packs/index.ts";
import { dialogTexts } from "./dialog-texts.ts";
import { fields, flag, publish, refuseOnFailure, serve, text } from "./serve.ts";

export interface RuntimePackChannelContext {
  readonly shell: { readonly channels: ShellChannels; readonly dialogs: Pick<ShellDialogs, "open"> };
  readonly engine: Pick<EngineHost, "terminateIdleRunners">;
  readonly packInstaller: RuntimePackInstaller;
  readonly runtimePacks: Pick<RuntimePackServices, "preflightRuntimePacks">;
}

export function registerRuntimePackChannels(context: RuntimePackChannelContext): void {
  const { shell, engine, packInstaller: installer, runtimePacks } = context;
  const { channels, dialogs } = shell;
  const members = assistantMembers;
  const pack = fields({ id: text });

  /** Each conversation's next turn then starts with what is installed now. */
  const refreshRunners = (): RunnerRefresh => {
    // The pack or folder has changed by now, so a failure here must not turn the answer into a
    // refusal. It stands in `runnerRefresh.error` beside `ok: true`.
    try {
      return engine.terminateIdleRunners();
    } catch (error) {
      return { terminated: [], error: errorMessage(error) };
    }
  };
  // A refusal passes through as it is and ends no runner, since nothing has changed for the next
  // turn.
  const refreshed = <Fields extends object>(
    answer: IpcResult<Fields>,
  ): IpcResult<Fields & { runnerRefresh: RunnerRefresh }> =>
    answer.ok ? { ...answer, runnerRefresh: refreshRunners() } : answer;

  installer.onProgress((progress) => publish(channels, members.onRuntimePackProgress, progress));
  serve(channels, members.listRuntimePacks, []).with(() => ({
    ok: true,
    packs: installer.listRuntimePacks(),
  }));
  // What remains once `id` is taken out goes on as the options. A `force` or `repair` that the
  // page leaves out arrives as false.
  serve(channels, members.installRuntimePack, [fields({ id: text, force: flag, repair: flag })]).with(
    async ({ id, ...options }) =>
      refreshed<{ path: string }>(await installer.installRuntimePack(id, options)),
  );
  // `refuseOnFailure` has to stand inside: it makes a thrown error a refusal, with the error's own
  // code or else PACK_NOT_REMOVED, and `refreshed` then leaves the runners alone.
  serve(channels, members.uninstallRuntimePack, [pack]).with(async ({ id }) =>
    refreshed(await refuseOnFailure("PACK_NOT_REMOVED", () => installer.uninstallRuntimePack(id))),
  );

  serve(channels, members.getRuntimePackLocation, []).with(getRuntimePackLocation);
  serve(channels, members.resetRuntimePackLocation, []).with(() => refreshed(resetRuntimePackLocation()));
  serve(channels, members.chooseRuntimePackLocation, []).with(async () => {
    const { title } = dialogTexts().runtimePackFolder;
    // A dialog that gives back nothing or an empty list leaves `folder` undefined. The location
    // then stays as it was and goes back with the answer; `ok: false` comes after the spread so
    // that it wins over a field of the same name.
    const [folder] = (await dialogs.open({ title, files: false, folders: true })) ?? [];
    if (!folder) return { ...getRuntimePackLocation(), ok: false, canceled: true };
    return refreshed(setRuntimePackLocation(folder));
  });

  serve(channels, members.checkRuntimePackHealth, [pack]).with(({ id }) => checkDependencyHealth(id));
  // A missing list reads as empty, but null is refused: a default in Zod stands in for undefined
  // alone.
  serve(channels, members.checkRuntimePackAvailability, [
    fields({ ids: z.array(z.string()).default([]) }),
  ]).with(async ({ ids }) => ({ ok: true, packs: await installer.checkRuntimePackAvailability(ids) }));
  const files = z.array(fields({ name: text, path: text })).default([]);
  serve(channels, members.preflightRuntimePacks, [fields({ text, files })]).with((request) => ({
    ok: true,
    ...runtimePacks.preflightRuntimePacks(request),
  }));
}
