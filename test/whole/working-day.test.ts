/*
 * Plays one user's day through the application's window, from choosing a model to finding
 * everything again after a restart. Each step is a function that leaves something for the next: a
 * report, a saved version, a finished schedule, a role, a sent mail, an answer to an outside
 * program. They all work in one conversation, whose id is set during the first step. The model is
 * a scripted gateway, while the mail server and key store run as real services. The last step
 * stops the application, starts it on the same folders and looks for the traces of the others.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Paragraph } from "docx";
import { afterAll, beforeAll, describe, expect, onTestFailed, test } from "vitest";
import { createTovixClient } from "../../src/sdk/index.ts";
import {
  applicationEnv,
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../bench/application.ts";
import { noneIsTrue, type Script, type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { lacksKeyStore, startKeyStore } from "../bench/key-store.ts";
import { lacksMailServer, type MailServer, startMailServer } from "../bench/mail-server.ts";
import { lacksPrograms } from "../bench/programs.ts";
import { channelMessages, untilQuiet } from "../bench/story.ts";
import { wordFile } from "../documents/samples.ts";
import { dropFiles } from "../page/desk.ts";

const WAIT = { timeout: 90_000 };
const KEY = "sk-own-0123456789";
const ROLE = "Tovix · Product Manager";

describe.skipIf(lacksKeyStore() || lacksMailServer() || lacksPrograms("soffice"))(
  "a working day (needs gnome-keyring, dovecot-imapd and libreoffice)",
  () => {
    // Made once for both starts of the application; this is how the second one finds the data of
    // the first.
    const folders = makeFolders();
    const inWorkspace = (name: string) => path.join(folders.home, "Tovix Workbench", name);
    let gateway: ScriptedGateway;
    let mail: MailServer;
    let keyStore: Awaited<ReturnType<typeof startKeyStore>>;
    let app: RunningApplication;
    let sessionId = "";
    let projectId = "";

    const at = (selector: string) => app.page.locator(selector);
    const conversation = () => at(".session-messages.is-active");
    // Every message sent with the latest turn, as JSON, to check what the model has been told.
    const lastRequest = () => JSON.stringify(gateway.turns().at(-1)?.body.messages);

    async function start(): Promise<void> {
      // The certificate file lets the application accept the test mail server's TLS. The language
      // is fixed because the steps find buttons and notices by their English text.
      const env = { ...keyStore.env, NODE_EXTRA_CA_CERTS: mail.caFile, LANG: "en_US.UTF-8" };
      app = await startApplication({ folders, env });
      app.page.setDefaultTimeout(WAIT.timeout);
    }

    // Waits for the text in the open conversation and then for the session to fall quiet, so that
    // the next step does not start inside a running turn.
    async function answered(answer: string): Promise<void> {
      await conversation().getByText(answer).first().waitFor();
      await untilQuiet(app, sessionId);
    }

    async function ask(message: string, steps: Script[], answer: string): Promise<void> {
      // Queued before the message is sent, as the model may be asked at once.
      gateway.reply(...steps, answer);
      await app.say(message);
      await answered(answer);
    }

    beforeAll(async () => {
      [gateway, mail, keyStore] = await Promise.all([
        startGateway({ key: KEY, model: "own-model", judge: noneIsTrue }),
        startMailServer(),
        startKeyStore(),
      ]);
    });

    afterAll(async () => {
      await app?.stop();
      // The application goes first, while the services it talks to are still up. The folders go
      // last, when nothing writes to them any more.
      await Promise.all([gateway?.stop(), mail?.stop(), keyStore?.stop()]);
      removeFolders(folders);
    });

    async function setUpModelAndSkill(): Promise<void> {
      await start();
      await at(".setup-notice button").click();
      await at("#modelAdvancedBlock > summary").click();
      await at("#modelCustomBaseUrl").fill(gateway.url);
      await at("#modelCustomApiKey").fill(KEY);
      await at("#modelCustomId").fill("own-model");
      await app.page.keyboard.press("Enter");
      // Closing the settings before the model is in use would leave the later steps without one.
      await at("#modelCustomList").getByText("In use").waitFor();
      await at("nav [data-settings-page=skills]").click();
      await at("#skillsSearchInput").fill("tovix-docx");
      await at("#skillsAvailableList [data-skill-id=tovix-docx]")
        .getByRole("button", { name: "Install" })
        .click();
      await at("#skillsList [data-skill-id=tovix-docx]").waitFor();
      await at("#settingsCloseBtn").click();
      const state = await app.client("getFullState");
      // The other steps rely on these two ids, so this one has to run before them.
      [sessionId, projectId] = [state.activeSessionId ?? "", state.activeProjectId ?? ""];
      // Repeated until accepted. Full mode lets the shell command of the next step run without a
      // question; sending mail still asks.
      await expect
        .poll(() => app.client("setSessionPermission", sessionId, "full"))
        .toMatchObject({ ok: true });
    }

    async function turnMinutesIntoReport(): Promise<void> {
      const minutes = path.join(folders.documents, "minutes.docx");
      const children = [new Paragraph("The harbour office moves on 3 March.")];
      writeFileSync(minutes, await wordFile({ sections: [{ children }] }));
      await dropFiles(app.page, minutes);
      await at("#composer").getByText("minutes.docx").waitFor();

      const scripts = path.join(folders.userData, "tovix-config", "skills", "tovix-docx", "scripts");
      // Joined with &&, so a failed step ends the chain and no later one works on a missing file.
      // The doubled backslashes leave \n for printf, which turns it into line breaks.
      const command = [
        "printf '# The move\\n\\nThe office moves on 3 March.\\n' > report.md",
        `node "${scripts}/make_docx.cjs" report.md report.docx`,
        `node "${scripts}/render_document.cjs" report.docx`,
      ].join(" && ");
      // Reads the image list out of the result of the command before and opens its first picture:
      // "images": ["/a/p1.png","/a/p2.png"] leads to a read of /a/p1.png. The path is known only
      // at run time, so this answer is a function and not a fixed step.
      const lookAtPage: Script = ({ body }) => {
        const [filePath] = JSON.parse(
          /"images": (\[[^\]]*\])/.exec(String(body.messages.at(-1)?.content))?.[1] ?? "[]",
        );
        return [{ tool: "read", input: { filePath } }];
      };
      const steps = [[{ tool: "bash", input: { command, description: "Makes the report" } }], lookAtPage];
      gateway.reply(...steps, `The report is ready: \`${inWorkspace("report.docx")}\``);
      await app.say("Make a Word report from these minutes.");
      await answered("The report is ready");

      // The text of the dropped file travels with the user's message; the model has no need to
      // open it first.
      expect(gateway.turns()[0]?.userText).toContain("The harbour office moves on 3 March.");
      await at(".assistant-generated-file-path").getByText("report.docx").first().waitFor();
      await app.untilTurnEnds();
      // The delivery is looked up in the last message of the conversation, and only after the turn
      // has ended.
      const { record } = (await channelMessages(app, sessionId)).at(-1) ?? {};
      expect(record?.meta).toMatchObject({ documentDelivery: { status: "verified" } });
    }

    async function restoreSpoiltReport(): Promise<void> {
      // The bytes of the good report, kept to compare with the restored file.
      const report = readFileSync(inWorkspace("report.docx"));
      // What the task has made is saved first, or there would be nothing left for the user to save.
      await expect
        .poll(() => app.client("getProjectVersionStatus", projectId))
        .toMatchObject({ latest: { subject: "Task completed snapshot" } });
      writeFileSync(inWorkspace("notes.txt"), "Mine");
      await at(".workspace-version-entry").click();
      await at(".workspace-version-save").click();
      await app.page.getByText("Saved by you").waitFor();
      await app.page.keyboard.press("Escape");
      // Spoilt only after the save has been confirmed, so that the saved version holds the good
      // report.
      writeFileSync(inWorkspace("report.docx"), "spoilt");
      await at(".workspace-version-entry").click();
      // The first entry is the one to go back to. The dialog must be confirmed, and the notice
      // "After a restore" shows that the files are back before they are read.
      await at(".workspace-version-restore").first().click();
      await at(".confirm-dialog-confirm").click();
      await app.page.getByText("After a restore").waitFor();
      await app.page.keyboard.press("Escape");
      expect(readFileSync(inWorkspace("report.docx")).equals(report)).toBe(true);
    }

    async function letScheduleFire(): Promise<void> {
      gateway.reply("Nothing new in the folder.");
      // Due at the moment it is made, so it can fire at once. That is why its answer is queued
      // above, before the task exists.
      const schedule = { type: "once", at: new Date().toISOString() } as const;
      await app.client("createScheduledTask", {
        sessionId,
        projectId,
        prompt: "Look at the folder",
        schedule,
      });
      await answered("Nothing new in the folder.");
    }

    async function askCharacter(): Promise<void> {
      await at("#sessionRoleBanner").click();
      await at("#characterPopover").getByText("Product Manager").first().click();
      await at("#sessionRoleBanner").getByText("Product Manager").waitFor();
      await ask("What should we do first?", [], "Tell the tenants first.");
      // The chosen role has to reach the model and not just the banner.
      expect(lastRequest()).toContain(ROLE);
    }

    async function mailReport(): Promise<void> {
      const saved = await app.client("saveMailAccount", mail.account);
      // If saving the account failed, accountId would be false and the mail would not go out.
      const input = {
        ...{ accountId: saved.ok && saved.account.id, to: "li@example.test", subject: "The move" },
        ...{ text: "Here it is.", attachments: [{ path: inWorkspace("report.docx") }] },
      };
      const send: Step[] = [{ tool: "mail_send_mail", input }];
      gateway.reply(send, "It went to Li.");
      await app.say("Mail it to Li.");
      // The mail waits for this click although the conversation is in full mode.
      await at(".assistant-prompt-card").getByRole("button", { name: "Allow once" }).click();
      await answered("It went to Li.");
      // The array has to match in length as well, so exactly one mail has arrived, with the report
      // named in its source.
      expect(mail.received).toMatchObject([{ source: expect.stringContaining("report.docx") }]);
    }

    async function runFromProgram(): Promise<void> {
      const controlFile = path.join(folders.home, ".tovix", "runtime-control.json");
      // The client finds the running application through this file, which may appear some time
      // after the start.
      await expect.poll(() => existsSync(controlFile)).toBe(true);
      const client = createTovixClient({ controlFile, env: applicationEnv(folders) });
      gateway.reply("Two files.");
      const events = [];
      // Resumes the day's conversation, so the answer appears both as the last event of the stream
      // and in the window.
      for await (const event of client.run({ prompt: "Count the files", resume: sessionId }))
        events.push(event);
      expect(events.at(-1)).toMatchObject({ type: "turn.completed", payload: { assistant: "Two files." } });
      await answered("Two files.");
    }

    async function findAllNextMorning(): Promise<void> {
      // Counted before the restart, to tell the turns of the new morning from those of the day.
      const asked = gateway.turns().length;
      await app.stop();
      // Checked between stop and start, since start replaces app and with it the output of the
      // day.
      expect(app.output()).not.toMatch(/without a handler| ERROR /);
      await start();
      const answers = [
        "The report is ready",
        "Nothing new",
        "Tell the tenants",
        "It went to Li.",
        "Two files.",
      ];
      for (const answer of answers) await conversation().getByText(answer).first().waitFor();
      await at("#sessionRoleBanner").getByText("Product Manager").waitFor();
      expect(await app.client("listScheduledTasks", {})).toMatchObject({
        tasks: [{ lastRun: { status: "succeeded" } }],
      });

      await ask("Where were we?", [], "At the move.");
      // One new turn and still one mail: the restart has neither fired the finished schedule again
      // nor sent the report twice.
      expect([gateway.turns().length - asked, mail.received.length]).toEqual([1, 1]);
      // The model must get the day back as well: the earlier answers, the role and the installed
      // skill are all in the request, and the mail tool is still on offer.
      for (const known of [...answers, ROLE, "tovix-docx"]) expect(lastRequest()).toContain(known);
      expect(JSON.stringify(gateway.turns().at(-1)?.body.tools)).toContain("mail_send_mail");
    }

    // A single test, because every step needs what the ones before it left behind.
    test("from the first start to the next morning", { timeout: 400_000 }, async () => {
      onTestFailed(() => console.error(app.output().slice(-3000)));
      await setUpModelAndSkill();
      await turnMinutesIntoReport();
      await restoreSpoiltReport();
      await letScheduleFire();
      await askCharacter();
      await mailReport();
      await runFromProgram();
      await findAllNextMorning();
    });
  },
);
