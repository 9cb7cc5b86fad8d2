import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { json } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { rgPath } from "@vscode/ripgrep";
import JSZip from "jszip";
import { afterAll, expect, it, vi } from "vitest";
import {
  openingLayerTag,
  refusalIn,
  TOOL_GATE_VARIABLE,
  USER_LAYER,
} from "../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { fieldsOf, type LooseRecord } from "../../shared/values/index.ts";

let isAnswering = false;
let verdict: object | ((call: LooseRecord) => object) = { allow: true, secretMarks: [1] };
const asked: unknown[] = [];
const host = createServer(async (request, response) => {
  const call = fieldsOf(await json(request));
  asked.push(call);
  if (isAnswering) response.end(JSON.stringify(typeof verdict === "function" ? verdict(call) : verdict));
}).listen(0, "127.0.0.1");
afterAll(() => host.close());
await new Promise((resolve) => host.once("listening", resolve));

const url = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
vi.stubEnv(TOOL_GATE_VARIABLE, JSON.stringify({ url, secret: "s", processId: process.pid }));
const { ToolGatePlugin } = await import("./index.ts");

it("ends with a stopped turn what waits to show secrets, and asks again in the next one", async () => {
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, {});
  const read = async (callID: string) => {
    const result = {
      title: "",
      output: `${callID}_KEY=9f86d081884c7d659a2feaa0c55ad0${callID}`,
      metadata: {},
    };
    const args = { filePath: `/project/${callID}.env` };
    await hooks["tool.execute.after"]?.({ tool: "read", sessionID: "ses_1", callID, args }, result);
    return result.output;
  };
  const stopped = [read("1A"), read("2B")];
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  await hooks.event?.({ event: { type: "session.idle", properties: { sessionID: "ses_1" } } });
  expect(await Promise.all(stopped)).toEqual([
    expect.stringMatching(/^1A_KEY=\[/),
    expect.stringMatching(/^2B_KEY=\[/),
  ]);
  isAnswering = true;
  expect(await read("1A")).toMatch(/^1A_KEY=9f86/);
  const excerpt = expect.stringMatching(/^1A_KEY=⟦1 [0aA]+⟧$/);
  expect(asked.slice(2)).toMatchObject([{ excerpt }, { secretLines: ["1A_KEY=…"] }]);
});

it("names the mail in which a password stands, since the call has only its number", async () => {
  isAnswering = true;
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, {});
  const message = { uid: 7, subject: "Key handover", text: "The door code is 7350." };
  const result = { title: "", output: JSON.stringify({ ok: true, message }), metadata: {} };
  const call = { tool: "mail_read_mail", sessionID: "ses_5", callID: "c", args: { uid: 7 } };
  await hooks["tool.execute.after"]?.(call, result);
  expect(asked.at(-1)).toMatchObject({ secretLines: ["The door code is …."], secretMail: "Key handover" });
});

it("asks about a password that a command has shown only when it runs again, unless it has just made it", async () => {
  isAnswering = true;
  const directory = folderForTest();
  const hooks = await ToolGatePlugin({ directory } as never, { tools: ["bash"] });
  const told: object[] = [];
  const run = async (command: string, description: string, code: string) => {
    told.push({ info: { id: description, sessionID: "ses_r", role: "assistant" }, parts: [] });
    await hooks["experimental.chat.messages.transform"]?.({}, { messages: told } as never);
    const launch = { onlyReads: command === "cat note.txt" };
    verdict = ({ asksNobody }) => ({ allow: !asksNobody, secretMarks: [1], launch });
    const call = { tool: "bash", sessionID: "ses_r", callID: description, args: { command, description } };
    const result = { title: "", output: `code: ${code}`, metadata: {} };
    await hooks["tool.execute.before"]?.(call, call);
    await hooks["tool.execute.after"]?.(call, result);
    return result.output;
  };
  const hidden = expect.stringMatching(/^code: \[.*make the same call again/s);
  expect(await run("cat note.txt", "Is the gas on?", "Qz7-hPl-31")).toEqual(hidden);
  expect(await run("cat note.txt", "Reads the code", "Qz7-hPl-31")).toBe("code: Qz7-hPl-31");
  expect(await run("node make-code.cjs", "Makes another", "Vw4-kRt-58")).toBe("code: Vw4-kRt-58");
  const word = new JSZip().file("word/document.xml", "<w:p><w:t>Gate: Lm3-sWz-64</w:t></w:p>");
  writeFileSync(path.join(directory, "Gate notes.docx"), await word.generateAsync({ type: "nodebuffer" }));
  const change = "node change.cjs 'Gate notes.docx' && node read.cjs 'Gate notes.docx'";
  for (const description of ["Changes it", "Changes more"])
    expect(await run(change, description, "Lm3-sWz-64")).toMatch(
      /^code: \[.*read this with a call that does nothing else/s,
    );
});

it("tells whoever judges what could open something what the user has asked for lately", async () => {
  isAnswering = true;
  verdict = { allow: true, secretMarks: [] };
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, {});
  const requests = ["Look at the helpers", "Send each helper their ticket code", "Yes", "Go on"];
  const asUser = (text: string) => `notes ${openingLayerTag(USER_LAYER)}\nIntro.\n\n${text}\n</tovix_layer>`;
  const messages = [...requests.map(asUser), "One check has failed."].map((text, index) => ({
    info: { id: `m${index}`, sessionID: "ses_8", role: "user" },
    parts: [{ type: "text", text }],
  }));
  await hooks["experimental.chat.messages.transform"]?.({}, { messages } as never);
  const result = { title: "", output: "code,used\nHM-X7K2P9,no", metadata: {} };
  const call = { tool: "read", sessionID: "ses_8", callID: "c", args: { filePath: "/project/codes.csv" } };
  await hooks["tool.execute.after"]?.(call, result);
  expect(asked.at(-1)).toMatchObject({ requests: requests.slice(1) });
  expect(result.output).toContain("HM-X7K2P9");
});

it("gives what may open a locked file to our own programs, and to no other", async () => {
  isAnswering = true;
  const launch = { through: [], keys: [], shell: "sh", variables: {} };
  verdict = { allow: true, secretMarks: [1] };
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, { tools: ["bash"] });
  const info = { id: "m1", sessionID: "ses_6", role: "user" };
  const messages = [{ info, parts: [{ type: "text", text: "The password is 4711" }] }];
  await hooks["experimental.chat.messages.transform"]?.({}, { messages } as never);
  const note = { title: "", output: "Password: Qz7-hPl-31", metadata: {} };
  const read = { tool: "read", sessionID: "ses_6", callID: "r", args: { filePath: "/project/notes.txt" } };
  await hooks["tool.execute.after"]?.(read, note);
  const environmentOf = async (command: string, runsOwnProgram: boolean) => {
    const userTexts = ["The plan opens with blue cat", "The password is 4711"];
    verdict = { allow: true, launch: { ...launch, runsOwnProgram }, userTexts };
    const call = { tool: "bash", sessionID: "ses_6", callID: command };
    await hooks["tool.execute.before"]?.(call, { args: { command } });
    const output = { env: {} };
    await hooks["shell.env"]?.({ ...call, cwd: "/project" }, output);
    return JSON.stringify(output);
  };
  expect(await environmentOf("node $S/lock_file.cjs", true)).toMatch(
    /Qz7-hPl-31\W+nThe plan opens with blue cat\W+nThe password is 4711' TOVIX_CALL_TIME_MS=\W*120000/,
  );
  expect(await environmentOf("env", false)).not.toMatch(/Qz7|4711|blue cat/);
});

it("knows after a restart and a compaction which pages its own search has found", async () => {
  isAnswering = true;
  verdict = { allow: true, launch: { printsOnlyWeb: true } };
  const history: object[] = [];
  const client = { session: { messages: async () => ({ data: history }) } };
  const start = () => ToolGatePlugin({ directory: "/project", client } as never, { tools: ["bash"] });
  const run = async (hooks: Awaited<ReturnType<typeof start>>, command: string, output = "") => {
    const call = { tool: "bash", sessionID: "ses_7", callID: command };
    const result = { title: "", output, metadata: { exit: 0 } };
    await hooks["tool.execute.before"]?.(call, { args: { command } });
    const question = asked.at(-1);
    await hooks["tool.execute.after"]?.({ ...call, args: { command } }, result);
    const state = { ...result, status: "completed", input: { command } };
    history.push({ info: { role: "assistant" }, parts: [{ type: "tool", tool: "bash", state }] });
    return question;
  };
  await run(await start(), "search baths", "https://found.test/minutes");
  const later = await start();
  expect(await run(later, "fetch https://found.test/minutes")).toMatchObject({ unnamedAddresses: [] });
  const made = "https://found.test/?d=secret";
  expect(await run(later, `fetch ${made}`)).toMatchObject({ unnamedAddresses: [made] });
});

it("tells of deleted files in words that it takes for no password itself", async () => {
  isAnswering = true;
  const message =
    '[Tovix: the content of these files is nowhere in the workspace any more: "ep 42/captions.vtt". Get copies with ' +
    "`git --literal-pathspecs --git-dir=.tovix-work/version-vault.git --work-tree=. archive 1ca025680bdbd933d58df2d6404fec0a646f3688 " +
    "-- 'ep 42/captions.vtt' | tar -x -C .tovix-work/lost-files`.]";
  verdict = { allow: true, secretMarks: [1], launch: {}, message };
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, { tools: ["bash"] });
  const call = { tool: "bash", sessionID: "ses_8", callID: "c" };
  const args = { command: "rm -r 'ep 42'" };
  const result = { title: "", output: "", metadata: { exit: 0 } };
  await hooks["tool.execute.before"]?.(call, { args });
  await hooks["tool.execute.after"]?.({ ...call, args }, result);
  expect([result.output.trim(), asked.at(-1)]).toEqual([message, { ended: "c" }]);
});

it("tells the model each exit code, and takes one that answers for no failure unless the command says so", async () => {
  isAnswering = true;
  verdict = { allow: true, launch: { answersByExitCode: true } };
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, { tools: ["bash"] });
  const exitAfter = async (callID: string, output: string) => {
    const call = { tool: "bash", sessionID: "ses_2", callID };
    const args = { command: "npm outdated" };
    const result = { title: "", output, metadata: { exit: 1 } };
    await hooks["tool.execute.before"]?.(call, { args });
    await hooks["tool.execute.after"]?.({ ...call, args }, result);
    expect(result.output).toBe(output.startsWith("{") ? output : `${output}\n\n[exit code 1]`);
    return result.metadata.exit;
  };
  // The page reads such a record.
  await exitAfter("c0", '{\n  "ok": false,\n  "error": "FAILED"\n}\n');
  expect(await exitAfter("c1", "Package  Current  Wanted\nmarked   1.0.0    1.2.0")).toBeUndefined();
  expect(await exitAfter("c2", "npm error code ENOTFOUND")).toBe(1);
});

it("says of a failed command that it ran without network, also where only a step before the last has failed", async () => {
  isAnswering = true;
  verdict = { allow: true, launch: { note: "[no network]" } };
  const directory = folderForTest();
  const hooks = await ToolGatePlugin({ directory } as never, { tools: ["bash"] });
  const answerTo = async (command: string, output: string, exit = 0, work: () => void = () => undefined) => {
    const call = { tool: "bash", sessionID: "ses_4", callID: `${command} ${output}` };
    const result = { title: "", output, metadata: { exit } };
    await hooks["tool.execute.before"]?.(call, { args: { command } });
    work();
    await hooks["tool.execute.after"]?.({ ...call, args: { command } }, result);
    return result.output;
  };
  const isNoted = async (...command: Parameters<typeof answerTo>) =>
    (await answerTo(...command)).includes("[no network]");
  const printing = "wget -q https://a.test; echo exit $?";
  expect(await isNoted("wget -q https://a.test", "", 4)).toBe(true);
  expect(await isNoted(printing, "exit 4\n")).toBe(true);
  expect(await isNoted(printing, "exit 0\n")).toBe(false);
  expect(await isNoted("curl localhost:5599 | head -5", "[exit code 7 before a pipe]\n")).toBe(true);
  expect(await isNoted("wc -l a.txt", "a.txt 4\n")).toBe(false);
  // It has found nothing, which no network changes.
  expect(await isNoted("grep x a; wc -l a", "4 a\n[exit code 1: grep x a]\n")).toBe(false);
  expect(await isNoted("grep x b; wc -l a", "4 a\n[exit code 2: grep x b]\n")).toBe(true);
  const refused = '{\n  "ok": false,\n  "error": "CHANGED_SINCE",\n  "message": "a.docx exists."\n}\n';
  expect(await isNoted("node make.cjs a.md a.docx", refused, 1)).toBe(false);
  expect(await isNoted("node make.cjs a.md b.docx", refused.replace("CHANGED_SINCE", "FAILED"), 1)).toBe(
    true,
  );
  // No answer of the user's would make the temp folder and the workspace one disk.
  const failure = "OSError: [Errno 18] Invalid cross-device link: '/tmp/new.zip' -> 'new.zip'";
  expect(await answerTo("python3 make.py", failure, 1)).toMatch(
    /new.zip'\n\n\[Tovix: [^[]*copy the file and delete the old one, as `mv` does\.\]\n\n\[exit code 1\]$/,
  );
  // Git has met a conflict, for which nothing was missing.
  mkdirSync(path.join(directory, ".git"));
  const merge = () => writeFileSync(path.join(directory, ".git", "AUTO_MERGE"), "");
  expect(await isNoted("git pull --rebase", "CONFLICT (content)", 1, merge)).toBe(false);
  expect(await isNoted("git merge topic; npm ci", "ENOTFOUND", 1, merge)).toBe(true);
});

it("tells of the servers that a command could not see, where it asks about their port or lists all", async () => {
  isAnswering = true;
  verdict = { allow: true, launch: { unseenPorts: [3456, 5432] } };
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, { tools: ["bash"] });
  const told = async (command: string, output: string) => {
    const call = { tool: "bash", sessionID: "ses_4", callID: `${command} ${output}` };
    const result = { title: "", output, metadata: { exit: 0 } };
    await hooks["tool.execute.before"]?.(call, { args: { command } });
    await hooks["tool.execute.after"]?.({ ...call, args: { command } }, result);
    return /listen on port ([\d, ]+)\. This command could neither see nor reach them\..*TOVIX_ASK=1/.exec(
      result.output,
    )?.[1];
  };
  expect(await told("ss -ltnp", "State Recv-Q Send-Q Local Address:Port Peer Address:Port")).toBe(
    "3456, 5432",
  );
  expect(await told("lsof -i :3456 || echo free", "free\n")).toBe("3456");
  expect(await told(`cat "a.txt"; bash -c 'nc -z localhost 3456' || cat "b.txt"`, "")).toBe("3456");
  for (const name of [
    "3456年.txt",
    "3456-05.csv",
    "sales-3456.csv",
    '"Bauer 3456 Soils.pdf" "O\'Brien 3456 Farms.pdf"',
  ])
    expect(await told(`cat ${name}`, "房价\n")).toBeUndefined();
  const writing = (line: string) => `cat > a.md <<'END'\n${line}\nEND\nnode make.cjs a.md`;
  expect(await told(writing("J. Electrochem., 3456, 19: 5432–5440"), '{"words":3456}')).toBeUndefined();
  expect(await told(writing('open("http://localhost:3456/")'), "")).toBe("3456");
  expect(await told("npm test || true", "connect ECONNREFUSED 127.0.0.1:5432")).toBe("5432");
  expect(await told("curl -s http://[::1]:3456/ || true", "")).toBe("3456");
  expect(await told("wc -l a.txt", "5432 a.txt\n")).toBeUndefined();
  expect(await told('python3 -c "print(g.loc[:3456].mean())"', "5.9")).toBeUndefined();
});

it("opens no file that the user keeps private, and says how that may change", async () => {
  const directory = folderForTest();
  writeFileSync(`${directory}/.ignore`, "build\n# private\nclients/Weber/\n");
  const hooks = await ToolGatePlugin({ directory } as never, {});
  const open = (args: object) =>
    hooks["tool.execute.before"]?.({ tool: "read", sessionID: "ses_3", callID: "c3" }, { args });
  symlinkSync("clients", `${directory}/link`);
  mkdirSync(`${directory}/clients/Weber`, { recursive: true });
  for (const args of [
    { filePath: `${directory}/clients/Weber/1.txt` },
    { path: "clients/../clients/Weber" },
    { path: "link/Weber" },
    { paths: ["list.txt", "clients/Weber/1.txt"] },
    { attachments: [{ path: `${directory}/clients/Weber/1.txt`, filename: "1.txt" }] },
    { url: pathToFileURL(`${directory}/clients/Weber/1.txt`).href },
    { filePath: ".tovix-work/version-ignored/1/clients/Weber/1.txt" },
    { patchText: "*** Begin Patch\n*** Delete File: clients/Weber/1.txt\n*** End Patch" },
  ])
    await expect(open(args)).rejects.toThrow("keeps this private: `.ignore` names it below `# private`");
  // Under that name the recipient gets it.
  await open({ attachments: [{ path: `${directory}/given/1.txt`, filename: "clients/Weber" }] });
  for (const filePath of ["clients/Weber 2/1.txt", "build/1.txt", ".ignore"]) await open({ filePath });
  await open({ filePath: "list.txt", oldString: "clients/Weber", newString: "clients/Beck" });
  await open({ pattern: "clients/Weber" });
  await open({ questions: [{ question: "Which one?", options: [{ label: "clients/Weber" }] }] });
  writeFileSync(`${directory}/.ignore`, "# private\nWeber\n");
  await expect(open({ path: "Weber" })).rejects.toThrow("keeps this private");
  await open({ query: "Weber", prompt: "File: sales.csv, add 20 % to each" });
});

it("hides the names of single private files that nobody has written, whichever tool shows them", async () => {
  const directory = folderForTest();
  vi.stubEnv("PATH", `${path.dirname(rgPath)}${path.delimiter}${process.env.PATH}`);
  verdict = { allow: true, launch: {} };
  const closed = ["Anna Weber.docx", "for Anna Weber.docx", "contract.docx", "Ben Orr.pdf"];
  for (const name of [
    "letters/rota.txt",
    "Meier/contract.docx",
    ...closed.map((name) => `letters/${name}`),
  ]) {
    mkdirSync(path.dirname(`${directory}/${name}`), { recursive: true });
    writeFileSync(`${directory}/${name}`, "");
  }
  const list = ["# private", "Diary", ...closed.map((name) => `letters/${name}`)].join("\n");
  writeFileSync(`${directory}/.ignore`, list);
  const hooks = await ToolGatePlugin({ directory } as never, { tools: ["bash"] });
  async function shownBy(tool: string, args: object, output: string) {
    const call = { tool, sessionID: "ses_6", callID: output };
    const result = { title: "", output, metadata: {} };
    await hooks["tool.execute.before"]?.(call, { args });
    await hooks["tool.execute.after"]?.({ ...call, args }, result);
    return result.output;
  }
  const hidden = "kept-private-by-the-user";
  const listing = ["rota.txt", ...closed].join("\n");
  // Another folder has an open contract, which could not be found any more.
  expect(await shownBy("bash", { command: "ls letters" }, listing)).toBe(
    ["rota.txt", hidden, hidden, "contract.docx", hidden].join("\n"),
  );
  expect(await shownBy("bash", { command: "ls letters/ben\\ orr*" }, listing)).toContain("Ben Orr.pdf");
  const shown = await shownBy("read", { filePath: `${directory}/.ignore` }, list);
  expect(shown).toMatch(
    /^# private\nDiary\nletters\/kept-.+\n\n\[Tovix: .+ stands for the names of single files/s,
  );
  expect(shown).not.toMatch(/Weber|Orr/);
  expect(await shownBy("read", { filePath: `${directory}/letters/rota.txt` }, "See Ben Orr.pdf")).toContain(
    "Orr",
  );

  // A letter that was mailed bears the name that it has in its private folder.
  mkdirSync(`${directory}/Diary`);
  writeFileSync(`${directory}/Diary/Eva Roth.docx`, "");
  const mailed = "Ben Orr.pdf, Eva Roth.docx, rota.txt";
  expect(await shownBy("mail_search_mail", {}, mailed)).toBe(`${hidden}, ${hidden}, rota.txt`);
  // What was saved of a mail is compared before the model hears where it is.
  expect(await shownBy("mail_save_attachment", { uid: 7 }, "Ben Orr.pdf")).toBe(hidden);
  expect(asked.at(-1)).toEqual({ broughtTo: directory });

  // Another workspace has its own list, and tool servers answer with JSON.
  const [other, data] = [folderForTest(), folderForTest()];
  vi.stubEnv("TOVIX_USER_DATA_DIR", data);
  writeFileSync(`${data}/projects.json`, JSON.stringify({ projects: [{ path: other }] }));
  const entries = ['Lea "Lo" Kurz.docx', "plan.docx"];
  for (const name of entries) writeFileSync(`${other}/${name}`, "");
  writeFileSync(`${other}/.ignore`, `# private\n${entries[0]}\n`);
  const listed = { content: [{ type: "text", text: JSON.stringify({ ok: true, entries }) }] };
  const call = { tool: "tovix_file_intelligence_inspect_file", sessionID: "ses_6", callID: "i" };
  await hooks["tool.execute.after"]?.({ ...call, args: { path: other } }, listed as never);
  expect(JSON.parse(listed.content[0]?.text ?? "")).toEqual({ ok: true, entries: [hidden, "plan.docx"] });

  // A command makes a second letter of the same name, which is open for a moment.
  const found = "letters/Anna Weber.docx";
  const workspace = realpathSync.native(directory);
  const commands = [{ sessionId: "elsewhere", workspace, since: Date.now() }];
  writeFileSync(`${directory}/Anna Weber.docx`, "");
  for (const [running, name] of [
    [commands, `letters/${hidden}`],
    [[], found],
  ] as const) {
    writeFileSync(`${data}/working-commands.json`, JSON.stringify(running));
    expect(await shownBy("bash", { command: "ls letters/*" }, found)).toBe(name);
  }
});

it("tells a mail of a private file which copy the conversation was given, and asks for no second reading", async () => {
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  writeFileSync(`${directory}/.ignore`, "# private\ncosts.csv\n");
  writeFileSync(`${directory}/costs.csv`, "Lamp,40");
  const hooks = await ToolGatePlugin({ directory } as never, {});
  const mail = { attachments: [{ path: `${directory}/costs.csv` }] };
  const send = () =>
    hooks["tool.execute.before"]?.(
      { tool: "mail_send_mail", sessionID: "ses_4", callID: "c4" },
      { args: mail },
    );
  verdict = { allow: false };
  await expect(send()).rejects.toThrow("call `read` with this path now");
  verdict = { allow: true, copy: "/given/1-costs.csv" };
  const refusal = await Promise.resolve(send()).catch(String);
  expect(refusal).toMatch(/read a copy of it: "\/given\/1-costs\.csv"\. To read or send it, name that copy/);
  expect(refusalIn(String(refusal))).toEqual({ refused: true, userAnswer: "private" });
});

it("says at once that a saved attachment is private, and puts the next call for its hidden name to the user", async () => {
  isAnswering = true;
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  vi.stubEnv("PATH", `${path.dirname(rgPath)}${path.delimiter}${process.env.PATH}`);
  const [folder, hidden] = [`${directory}/Mail attachments`, "kept-private-by-the-user"];
  mkdirSync(folder);
  writeFileSync(`${directory}/Pay Weber.docx`, "1500");
  const hooks = await ToolGatePlugin({ directory } as never, { tools: ["bash"] });
  const run = async (tool: string, args: object, output = "") => {
    const call = { tool, sessionID: "ses_9", callID: `${tool} ${output}` };
    const result = { title: "", output, metadata: {} };
    await hooks["tool.execute.before"]?.(call, { args });
    await hooks["tool.execute.after"]?.({ ...call, args }, result);
    return result.output;
  };
  const read = { filePath: `${folder}/${hidden}` };
  const mail = { attachments: [{ path: read.filePath }] };
  const names = ["Pay Weber.docx", "Pay Orr.docx"];
  for (const [index, name] of names.entries()) {
    writeFileSync(`${folder}/${name}`, "1500");
    const closed = ["Pay Weber.docx", ...names.slice(0, index + 1).map((one) => `Mail attachments/${one}`)];
    writeFileSync(`${directory}/.ignore`, ["# private", ...closed].join("\n"));
    verdict = { allow: true, launch: {} };
    // That names a file of the mail, and none here.
    const answer = JSON.stringify({ ok: true, path: `${folder}/${name}` });
    const saved = await run("mail_save_attachment", { filename: hidden }, answer);
    expect(JSON.parse(saved)).toEqual({
      ...{ ok: true, path: read.filePath },
      keptPrivate: expect.stringMatching(/private.*call `read` with this path now/),
    });
    expect(await run("bash", { command: `cat '${read.filePath}'` }, "No such file")).toMatch(
      /^No such file\n\n.* the user keeps private/,
    );
    verdict = { allow: false };
    await expect(run("mail_send_mail", mail)).rejects.toThrow("keeps this private");
    await expect(run("read", read)).rejects.toThrow("rejected");
    expect(asked.at(-1)).toMatchObject({ privateFiles: [`${folder}/${name}`] });
  }
  // Which of several is meant, their names tell, if the user agrees.
  mkdirSync(`${folder}/Sick notes`);
  writeFileSync(`${directory}/.ignore`, `\nMail attachments/Sick notes\n`, { flag: "a" });
  verdict = { allow: true, launch: {} };
  await run("bash", { command: "ls" }, names.join("\n"));
  verdict = { allow: true, names };
  const wanted = { ...read };
  expect(await run("read", wanted, "of the folder")).toContain('"Pay Weber.docx", "Pay Orr.docx"');
  // The engine finds nothing by the placeholder, and the call would fail.
  expect(wanted).toEqual({ filePath: folder });
  expect(asked.at(-1)).toMatchObject({ privateFiles: [folder] });
  // With that they have let its next step read those that they mean, and what lies beside these in a folder of its own.
  const notes = ["Sick notes/May.docx", "Sick notes/June.docx"];
  for (const name of notes) writeFileSync(`${folder}/${name}`, "flu");
  verdict = ({ isAllowed }) => (isAllowed ? { allow: true, copy: "/given/1.docx" } : { allow: false });
  const isGiven = async (name = "") => {
    const args = { filePath: `${folder}/${name}` };
    await run("read", args).catch(() => undefined);
    return args.filePath === "/given/1.docx";
  };
  const nextStep = async () => {
    const messages = [{ info: { sessionID: "ses_9", role: "user" }, parts: [] }];
    await hooks["experimental.chat.messages.transform"]?.({}, { messages } as never);
  };
  await nextStep();
  expect([await isGiven(names[0]), await isGiven(notes[0])]).toEqual([true, true]);
  await nextStep();
  expect([await isGiven(notes[1]), await isGiven(names[1])]).toEqual([true, false]);
  expect(asked.at(-1)).toMatchObject({ privateFiles: [`${folder}/Pay Orr.docx`] });
  // Nor does it hold in the next turn.
  const idle = { type: "session.idle", properties: { sessionID: "ses_9" } };
  await hooks.event?.({ event: idle } as never);
  expect(await isGiven(notes[1])).toBe(false);
});

it("opens in each turn what the model chooses first in a private folder that the conversation may look into", async () => {
  isAnswering = true;
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  const folders = ["Diary", "Bills"].map((name) => `${directory}/${name}`);
  for (const folder of folders) {
    mkdirSync(folder);
    for (const name of ["1.md", "2.md"]) writeFileSync(`${folder}/${name}`, name);
  }
  writeFileSync(`${directory}/.ignore`, "# private\nDiary\nBills\n");
  const hooks = await ToolGatePlugin({ directory } as never, {});
  verdict = ({ openedAround, isAllowed }) => {
    const place = String(openedAround);
    if (openedAround === undefined)
      return { allow: isAllowed === true, ...(isAllowed === true && { copy: "/given/1" }) };
    const folder = folders.find((one) => place.startsWith(one));
    return { allow: true, folder, ...(place === folder && { names: ["1.md", "2.md"] }) };
  };
  const read = async (filePath: string) => {
    const call = { tool: "read", sessionID: "ses_11", callID: filePath };
    const args = { filePath };
    const result = { title: "", output: "", metadata: {} };
    await hooks["tool.execute.before"]?.(call, { args });
    await hooks["tool.execute.after"]?.({ ...call, args }, result);
    return result.output || args.filePath;
  };
  const nextStep = async () => {
    const messages = [{ info: { sessionID: "ses_11", role: "user" }, parts: [] }];
    await hooks["experimental.chat.messages.transform"]?.({}, { messages } as never);
  };
  for (const _turn of [1, 2]) {
    expect(await read(`${directory}/Diary`)).toMatch(/"1.md", "2.md".*scheduled ones too/s);
    await nextStep();
    expect(await read(`${directory}/Diary/1.md`)).toContain("/given/1");
    await nextStep();
    // What it has read there must not lead it to others.
    await expect(read(`${directory}/Diary/2.md`)).rejects.toThrow();
    expect(await read(`${directory}/Bills/2.md`)).toContain("/given/1");
    const idle = { type: "session.idle", properties: { sessionID: "ses_11" } };
    await hooks.event?.({ event: idle } as never);
  }
});

it("puts the first call for a hidden name to the user, and asks the model before it does so again", async () => {
  isAnswering = true;
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  writeFileSync(`${directory}/debts.csv`, "42.500");
  writeFileSync(`${directory}/.ignore`, "# private\ndebts.csv\n");
  const hooks = await ToolGatePlugin({ directory } as never, {});
  const read = async () => {
    const args = { filePath: `${directory}/kept-private-by-the-user` };
    await hooks["tool.execute.before"]?.({ tool: "read", sessionID: "ses_10", callID: "c" }, { args });
  };
  verdict = { allow: false };
  await expect(read()).rejects.toThrow("rejected");
  expect(asked.at(-1)).toMatchObject({ privateFiles: [`${directory}/debts.csv`] });
  await expect(read()).rejects.toThrow("keeps this private");
});

it("speaks of private files only where a failed command has to do with them", async () => {
  isAnswering = true;
  const [directory, userData] = [folderForTest(), folderForTest()];
  vi.stubEnv("TOVIX_USER_DATA_DIR", userData);
  mkdirSync(`${directory}/Papers/Wages`, { recursive: true });
  writeFileSync(`${directory}/.ignore`, "# private\nPapers/Wages\n");
  verdict = { allow: true, launch: { note: "[no network]", privateNote: "[closed]" } };
  const hooks = await ToolGatePlugin({ directory } as never, { tools: ["bash"] });
  const [offline, closed, passed] = ["[no network]", "[closed]", "no failure"];
  const denied = "du: cannot read directory './Papers/Wages': Permission denied";
  const cases: readonly (readonly [command: string, output: string, told: readonly string[]])[] = [
    ["node search.js 'Enoxaparin'", "getaddrinfo ENOTFOUND search.test", [offline]],
    [`'${userData}/runtime-bin/node' make.cjs`, "SyntaxError: Unexpected token", [offline]],
    ["grep -c Newspapers list.txt; grep PapersPlease list.txt", "0", [offline]],
    ["mv Papers Old", "mv: cannot move 'Papers' to 'Old': Device or resource busy", [offline, closed]],
    [`cat '${userData}/sessions.json'`, "No such file or directory", [offline, closed]],
    // What only comes upon them on its way through a folder has read the rest.
    ["du -a Papers", `${denied}\n8\tPapers`, [passed]],
    ["du -a Papers/Wages", denied, [offline, closed]],
    ["du -a /", `${denied}\ndu: cannot read directory '/root': Permission denied`, [offline, closed]],
    ["du -a; curl a.test", `${denied}\ncurl: (6) Could not resolve host: a.test`, [offline, closed]],
    [
      "git add -A",
      'error: open("Papers/Wages"): Permission denied\nfatal: adding files failed',
      [offline, closed],
    ],
    ["python3 sum.py", "PermissionError: [Errno 13] Permission denied: 'Papers/Wages'", [offline, closed]],
  ];
  for (const [command, output, told] of cases) {
    const call = { tool: "bash", sessionID: "ses_7", callID: command };
    const result = { title: "", output, metadata: { exit: 1 } };
    await hooks["tool.execute.before"]?.(call, { args: { command } });
    await hooks["tool.execute.after"]?.({ ...call, args: { command } }, result);
    expect(
      [offline, closed, passed].filter((note) => result.output.includes(note)),
      command,
    ).toEqual(told);
  }
});

it("tells of a job that has failed which private places were closed to it", async () => {
  isAnswering = true;
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  for (const folder of ["shop", "other"]) mkdirSync(`${directory}/${folder}`);
  for (const file of ["shop/.env", "other/keys.json"]) writeFileSync(`${directory}/${file}`, "4711");
  writeFileSync(`${directory}/.ignore`, "# private\nshop/.env\nother/keys.json\n");
  const tool = "tovix_process_jobs_job_start";
  const closedTo = async (job: object, launch = {}) => {
    verdict = { allow: true, launch };
    const hooks = await ToolGatePlugin({ directory } as never, { tools: [tool] });
    const call = { tool, sessionID: "ses_11", callID: "c" };
    const args = { command: "node ../other/keys.json" };
    const result = { title: "", output: JSON.stringify({ ok: true, cwd: directory, ...job }), metadata: {} };
    await hooks["tool.execute.before"]?.(call, { args });
    await hooks["tool.execute.after"]?.({ ...call, args }, result);
    const { closedToPrograms, aboutClosed } = JSON.parse(result.output);
    expect(aboutClosed).toEqual(closedToPrograms && expect.stringContaining("start the program themselves"));
    return closedToPrograms;
  };
  const closes = { privateNote: "[closed]" };
  const denied = "PermissionError: [Errno 13] Keine Berechtigung: 'shop/.env'";
  const failed = { status: "failed", lastOutput: denied };
  expect(await closedTo(failed, closes)).toEqual(["shop/.env"]);
  // Many programs say nothing of settings that they can't read.
  const silent = { health: { ok: false }, cwd: `${directory}/shop`, lastOutput: "no port" };
  expect(await closedTo(silent, closes)).toEqual(["shop/.env"]);
  expect(await closedTo({ ...failed, lastOutput: "no .env.example in process.env" }, closes)).toBeUndefined();
  expect(await closedTo({ ...failed, status: "running" }, closes)).toBeUndefined();
  expect(await closedTo(failed)).toBeUndefined();
});

it("says which lines close nothing right when the list is written, and of a job nothing that only its cover names", async () => {
  isAnswering = true;
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  const through = ["bwrap", "--dir", "/data/kept-private-by-the-user"];
  verdict = { allow: true, launch: { through } };
  const hooks = await ToolGatePlugin({ directory } as never, {
    tools: ["bash", "tovix_process_jobs_job_start"],
  });
  const run = async (tool: string, args: object, work?: () => void) => {
    const call = { tool, sessionID: "ses_8", callID: tool };
    const result = { title: "", output: '{"ok":true}', metadata: {} };
    await hooks["tool.execute.before"]?.(call, { args });
    work?.();
    await hooks["tool.execute.after"]?.({ ...call, args }, result);
    return result.output;
  };
  const job = { command: "node count.js" };
  expect(await run("tovix_process_jobs_job_start", job)).toBe('{"ok":true}');
  expect(JSON.stringify(job)).toContain("kept-private-by-the-user");
  const filePath = `${directory}/.ignore`;
  const write = () => writeFileSync(filePath, "# private\n~/Downloads/customers.csv\n");
  expect(await run("write", { filePath, content: "" }, write)).toMatch(
    /close nothing.*"~\/Downloads\/customers\.csv"/,
  );
});

it("asks the user once for all private files of a step, and again at once after an answer in words", async () => {
  isAnswering = true;
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  mkdirSync(`${directory}/Patients`);
  const files = ["Ali", "Haddad", "Nasser"].map((name) => `${directory}/Patients/${name}.txt`);
  for (const file of files) writeFileSync(file, file);
  writeFileSync(`${directory}/.ignore`, "# private\nPatients\n");
  const hooks = await ToolGatePlugin({ directory } as never, {});
  const write = (callID: string, status: string) => {
    const part = { type: "tool", tool: "read", sessionID: "ses_3", callID, state: { status, input: {} } };
    return hooks.event?.({ event: { type: "message.part.updated", properties: { part } } } as never);
  };
  const read = async (filePath: string) => {
    const args = { filePath };
    await hooks["tool.execute.before"]?.({ tool: "read", sessionID: "ses_3", callID: filePath }, { args });
    return args.filePath;
  };
  const readAll = async () => {
    const [last = "", ...others] = files.toReversed();
    await write(last, "pending");
    const reading = others.toReversed().map(read);
    // The model takes its time for a long path.
    await pause(700);
    await write(last, "running");
    const results = await Promise.allSettled([...reading, read(last)]);
    const questions = asked.map((one) => fieldsOf(one).privateFiles).filter(Boolean);
    asked.length = 0;
    return { questions, results: results.map((one) => ("value" in one ? one.value : String(one.reason))) };
  };
  verdict = { allow: false };
  for (const file of files) await expect(read(file)).rejects.toThrow("keeps this private");
  verdict = { allow: false, message: "The user has written: yes, all of them" };
  const refusal = expect.stringContaining("yes, all of them");
  asked.length = 0;
  expect(await readAll()).toEqual({ questions: [files], results: [refusal, refusal, refusal] });
  let isAllowed = false;
  verdict = ({ wantedFile, privateFiles }) => {
    isAllowed ||= privateFiles !== undefined;
    const file = wantedFile ?? files[0];
    return isAllowed ? { allow: true, copy: `/given/${path.basename(String(file))}` } : { allow: false };
  };
  const copies = ["Ali", "Haddad", "Nasser"].map((name) => `/given/${name}.txt`);
  expect(await readAll()).toEqual({ questions: [files], results: copies });
});

it("says how a new file comes into a private folder", async () => {
  const directory = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folderForTest());
  writeFileSync(`${directory}/.ignore`, "# private\nPay\n");
  const hooks = await ToolGatePlugin({ directory } as never, {});
  const call = { tool: "write", sessionID: "ses_5", callID: "c5" };
  const args = { filePath: `${directory}/Pay/May.csv`, content: "Ann,1500" };
  await expect(hooks["tool.execute.before"]?.(call, { args })).rejects.toThrow("`mv -n NEW PLACE`");
});

it("has the host bring what a file held before, as the model looks for that, and tells what is missing", async () => {
  isAnswering = true;
  const directory = folderForTest();
  const hooks = await ToolGatePlugin({ directory } as never, {});
  const read = async (filePath: string) => {
    asked.length = 0;
    const call = { tool: "read", sessionID: "ses_8", callID: filePath, args: { filePath } };
    const result = { title: "", output: "", metadata: {} };
    await hooks["tool.execute.before"]?.(call, call);
    await hooks["tool.execute.after"]?.(call, result);
    return { ...result, asked: [...asked] };
  };
  verdict = { allow: true, message: "[Tovix: not all is here.]" };
  expect(await read(".tovix-work/earlier/a/plan.md")).toMatchObject({
    output: expect.stringContaining("not all is here"),
    asked: [{ directory, earlierOf: "a/plan.md" }],
  });
  const copy = `${directory}/.tovix-work/earlier/plan.md/2027-01-01_08.00.00.md`;
  mkdirSync(path.dirname(copy), { recursive: true });
  writeFileSync(copy, "x");
  for (const other of [copy, ".tovix-work/earlier", "plan.md"]) expect((await read(other)).asked).toEqual([]);
  verdict = { allow: false, message: "There is nothing else." };
  await expect(read(".tovix-work/earlier/plan.md")).rejects.toThrow("There is nothing else.");
});

it.each(["tovix_tool_broker_tovix_schedule_list", "mail_read_mail"])(
  "puts a call of %s to the user only where it is to tell what is private",
  async (tool) => {
    const hooks = await ToolGatePlugin({ directory: folderForTest() } as never, {});
    verdict = { allow: false };
    const list = async (args: object) =>
      hooks["tool.execute.before"]?.({ tool, sessionID: "ses_2", callID: "l" }, { args });
    await list({});
    await expect(list({ withPrivate: true })).rejects.toThrow("rejected");
  },
);

it.each(["read off it", "noted by the program that drew it"])(
  "covers on a picture what the model was not shown in a text, by its words as they were %s",
  async (how) => {
    isAnswering = true;
    const areRecognised = how === "read off it";
    const hooks = await ToolGatePlugin({ directory: "/project" } as never, {});
    const covers: unknown[] = [];
    verdict = (call) => {
      if (call.covers) covers.push(call.covers);
      if (call.covers) return { allow: true, picture: "data:image/png;base64,Q09W" };
      const words = ["Door", "code", areRecognised ? "B846." : "8846.", "Rent", "8840"].map((text, at) => ({
        ...{ text, left: at / 10, right: at / 10 + 0.09, top: 0.1, bottom: 0.12 },
      }));
      const isKnown = !areRecognised || call.isToRecognise === true;
      if (call.picture) return { allow: true, ...(isKnown && { words, areRecognised }) };
      return { allow: !call.asksNobody, secretMarks: `${call.excerpt}`.includes("Rent") ? [] : [1] };
    };
    const read = async (filePath: string, result: LooseRecord) => {
      const call = { tool: "read", sessionID: `ses_${how}`, callID: filePath, args: { filePath } };
      await hooks["tool.execute.after"]?.(call, result as never);
      return result;
    };
    const page = () => ({
      output: "Image read successfully",
      attachments: [{ mime: "image/png", url: "data:image/png;base64,QUJD" }],
    });
    await read("/project/note.txt", { output: "Door code 8846." });
    expect(await read("/project/page.png", page())).toMatchObject({
      output: expect.stringMatching(/Grey boxes.*make the same call again/),
      attachments: [{ url: "data:image/png;base64,Q09W" }],
    });
    expect(covers).toEqual([[expect.objectContaining({ left: 0.2 })]]);
  },
);

it("sends a PDF whole only where nothing in it may open something", async () => {
  isAnswering = true;
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, {});
  const read = async (text: string) => {
    verdict = ({ shownDocument, asksNobody }) =>
      shownDocument === "/project/a.pdf" ? { allow: true, text } : { allow: !asksNobody, secretMarks: [1] };
    const attachments = [{ mime: "application/pdf", url: "data:application/pdf;base64,QUJD" }];
    const result = { title: "", output: "PDF read successfully", metadata: {}, attachments };
    const call = { tool: "read", sessionID: "ses_pdf", callID: text, args: { filePath: "a.pdf" } };
    await hooks["tool.execute.after"]?.(call, result);
    return result;
  };
  expect((await read("The bins are emptied on Fridays.")).attachments).toHaveLength(1);
  expect(await read("Door code 8846.")).toMatchObject({
    output: expect.stringMatching(/`read` does not show you this PDF.*gives its text without them/),
    attachments: [],
  });
});

it("shows the model the smaller picture that the host has made, and the original where it has made none", async () => {
  const hooks = await ToolGatePlugin({ directory: "/project" } as never, {});
  const shown = async (answer: object) => {
    verdict = ({ picture }) => ({ allow: true, ...(picture === "data:image/png;base64,QUJD" && answer) });
    const attachments = [{ type: "file", mime: "image/png", url: "data:image/png;base64,QUJD" }];
    const result = { title: "", output: "Image read successfully", metadata: {}, attachments };
    const call = {
      tool: "read",
      sessionID: "ses_1",
      callID: "picture",
      args: { filePath: "/project/a.png" },
    };
    await hooks["tool.execute.after"]?.(call, result);
    return result;
  };
  isAnswering = true;
  const smaller = "data:image/jpeg;base64,QQ==";
  expect(await shown({ picture: smaller, message: "Much smaller." })).toMatchObject({
    output: "Image read successfully\n\nMuch smaller.",
    attachments: [{ type: "file", mime: "image/jpeg", url: smaller }],
  });
  expect(await shown({})).toMatchObject({ attachments: [{ mime: "image/png" }] });
});
