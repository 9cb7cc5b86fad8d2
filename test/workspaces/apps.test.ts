/*
 * Installs two workspace apps from the store, runs the commands their own guides give, and then
 * updates each to see that its work survives. Media come from a local provider with tiny clips,
 * and the chat model is scripted, so what is tested is the apps' scripts and what reaches the
 * model. The helper install serves for both installing and updating, and returns the app's folder,
 * guide and example commands. Counting the provider's requests shows whether finished media are
 * made again.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument } from "pdf-lib";
import { expect, test } from "vitest";
import { writeJsonFileAtomic } from "../../src/main/base/index.ts";
import { generatedMediaPaths } from "../../src/shared/generated-media/index.ts";
import { PNG, scratchFolder, startService } from "../../src/skill-scripts/base/testing/index.ts";
import { lacksPrograms } from "../bench/programs.ts";
import { reload } from "../page/desk.ts";
import { examplesOf, startScriptBench } from "../skills/script-bench.ts";

/** A media gateway whose clips last a fifth of a second. */
function startMediaProvider(folder: string) {
  // One ffmpeg run makes both samples: the first input becomes the clip, the second the tone. The
  // string is split at spaces, so no argument may contain one.
  const samples =
    "-v error -f lavfi -i testsrc=d=0.2:s=36x64 -f lavfi -i sine=d=0.1 -map 0 clip.mp4 -map 1 tone.wav";
  execFileSync("ffmpeg", samples.split(" "), { cwd: folder });
  const base64Of = (name: string) => readFileSync(path.join(folder, name), "base64");
  return startService({
    "POST /image/generate": { image_base64: PNG.toString("base64") },
    "POST /video/generate": { video_base64: base64Of("clip.mp4") },
    "POST /speech/generate": { audio_base64: base64Of("tone.wav") },
  });
}

test.skipIf(lacksPrograms("ffmpeg", "pdftoppm"))(
  "both apps install from the store, do their job by their guides' commands, and keep it through an update (needs ffmpeg and poppler-utils)",
  { timeout: 400_000 },
  async () => {
    const desk = scratchFolder();
    const provider = await startMediaProvider(desk);
    const shellScript = path.join(desk, "shell-script.json");
    const { app, gateway, runInTurn } = await startScriptBench({ TOVIX_SHELL_SCRIPT: shellScript });
    const settingsFile = path.join(app.folders.userData, "tovix-config", "settings.json");
    const { env } = JSON.parse(readFileSync(settingsFile, "utf8"));
    // Keeps the env entries already in the settings and adds the address of the local provider.
    writeFileSync(settingsFile, JSON.stringify({ env: { ...env, TOVIX_MEDIA_BASE_URL: provider.base } }));
    // Scripts two answers to the folder dialog, while install is called four times below: twice
    // for a new app and twice for an update.
    writeJsonFileAtomic(shellScript, { dialogs: { folder: [[desk], [desk]] } });

    /** Installs or updates, and opens the app's conversation. */
    async function install(id: string) {
      const catalog = await app.client("listWorkspaceApps");
      // If the catalog cannot be read or lacks the app, nothing is installed, and the error
      // carries the catalog's answer instead.
      const entry = catalog.ok ? catalog.json.apps.find((offered) => offered.id === id) : undefined;
      const installed = entry && (await app.client("installWorkspaceApp", entry));
      if (!installed?.ok) throw new Error(JSON.stringify(installed ?? catalog));
      await app.client("setSessionPermission", await app.activeSessionId(), "full");
      await reload(app.page);
      const read = (...names: string[]) => readFileSync(path.join(installed.workspacePath, ...names), "utf8");
      const guide = read("AGENTS.md").trim();
      // Commands inside a list are indented in the guide; without the leading spaces examplesOf
      // sees them as ordinary examples.
      const commands = examplesOf(guide.replace(/^ +/gm, "")).map(({ text }) => text);
      return { folder: installed.workspacePath, read, guide, commands };
    }
    const latestRequest = () => JSON.stringify(gateway.turns().at(-1)?.body.messages);
    // The guide as it looks inside a JSON string: a line break becomes \n, and the outer quotes
    // are cut off. Unescaped, a guide of several lines would never be found in latestRequest.
    const asSent = (guide: string) => JSON.stringify(guide).slice(1, -1);

    const studio = await install("video-creation");
    const [setUp = ""] = await runInTurn(["node scripts/setup-ffmpeg.cjs"]);
    expect(latestRequest()).toContain(asSent(studio.guide));
    const { ffmpeg, font } = JSON.parse(setUp);
    // Fills the blanks of the guide's first command with the paths that the setup reported. The
    // title becomes "short", the storyboard written just below.
    const produce = String(studio.commands[0])
      .replace("<ffmpeg>", ffmpeg)
      .replace("<font>", font)
      .replace("storyboards/<title>", "short");
    const example = JSON.parse(studio.read("examples", "tea-house.json"));
    writeFileSync(
      path.join(studio.folder, "short.json"),
      JSON.stringify({ ...example, shots: [example.shots[1]] }),
    );
    const [film = ""] = generatedMediaPaths((await runInTurn([produce])).join());
    const probe = "-v error -show_entries stream=codec_name,height,nb_frames -select_streams v -of csv=p=0";
    // Codec, height and number of frames. The sample is 36x64 and the film 1280 high, so the clip
    // has been scaled up 20 times.
    expect(String(execFileSync("ffprobe", [...probe.split(" "), film])).trim()).toBe("h264,1280,6");
    expect(provider.requests).toHaveLength(3);

    // The same command after an update has to find the finished shot: it reports one reused, and
    // the provider's count stays at three.
    await install("video-creation");
    const [again] = await runInTurn([produce]);
    expect(again).toMatch(/1 reused \(free\)/);
    expect(again).toContain('<generated_media type="video">');
    expect(provider.requests).toHaveLength(3);

    const ward = await install("clinical-case-assistant");
    const scan = await PDFDocument.create();
    scan.addPage([20, 20]);
    writeFileSync(path.join(desk, "scan.pdf"), await scan.save());
    // Answers the requests made beside the conversation. The one that asks for the case to be
    // structured gets the app's own example; others get a title.
    gateway.replyAside(({ userText }) =>
      userText.includes("病案结构化") ? ward.read("examples", "case.json") : "A title",
    );
    // The guide's first two commands are taken by position: reading a scan, then a query.
    const [extract = "", query = ""] = ward.commands;
    const patient = { problems: [{ name: "系统性红斑狼疮" }], labs: [{ name: "PLT", value: "15×10^9/L" }] };
    const results = await runInTurn([
      extract.replace("/扫描件/的/路径.pdf", path.join(desk, "scan.pdf")),
      query,
      `echo '${JSON.stringify({ patient })}' | node source/advise.cjs`,
    ]);
    // The results come in the order of the commands, and each must be pure JSON.
    expect(results.map((result) => JSON.parse(result))).toMatchObject([
      { ok: true, card: expect.stringContaining("2024-03-01 18↓ → 2024-03-12 86↓") },
      { kbSize: 1, hasRelevant: true },
      { abstained: false, redFlags: [{ label: "重度血小板减少" }] },
    ]);
    expect(latestRequest()).toContain(asSent(ward.guide));
    // The name and number in the example case must not reach the model through the conversation.
    expect(latestRequest()).not.toMatch(/示例甲|DEMO-000001/);

    await install("clinical-case-assistant");
    // Read after the update: exactly one case is still there, and it holds a placeholder for the
    // name and a relative time.
    const stored = readdirSync(path.join(ward.folder, "cases")).map((name) => ward.read("cases", name));
    expect(stored).toEqual([expect.stringContaining("[姓名]3月前")]);
  },
);
