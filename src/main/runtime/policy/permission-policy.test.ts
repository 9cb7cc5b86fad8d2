import { expect, it } from "vitest";
import { decidePermission, globMatch, permissionInput } from "./index.ts";

const MODES = ["plan", "ask", "full"];
const inAllModes = (tool: string, input: object) =>
  MODES.map((mode) => decidePermission(mode, tool, { ...input }, { cwd: "/folder/app" })).join(" ");

it.each([
  "rm -rf /",
  "RM -RF ~/",
  "rm -r -f /",
  "rm --recursive --force ~",
  `/bin/rm -fr \${HOME}/*`,
  'rm -rf "$HOME"',
  "rm -rf / --no-preserve-root",
  "cd /tmp && rm -rf /",
  "ls\nrm -rf / &",
  "ls | sudo -u root rm -rf /",
  "env A=b nohup rm -rf ~",
  "A=b command rm -rf ~",
  'bash -c "cd x; rm -rf /"',
  "bash <<END\nrm -rf /\nEND",
  'echo "$(rm -rf /)"',
  "if true; then rm -rf /; fi",
  "echo it's; rm -rf /",
  "mkfs.ext4 /dev/sdb1",
  "sudo mkfs.ext4 /dev/sdb1",
  "dd if=disk.img of=/dev/sda",
])("never runs %j unasked", (command) => {
  expect(inAllModes("bash", { command })).toBe("ask ask ask");
  expect(decidePermission("full", "bash", { command }, { nonInteractive: true })).toBe("deny");
});

it.each([
  "rm -rf /Users/x/build",
  "cd build && rm -f -r dist",
  "ls; git push origin main",
  "git -C app push",
  "cd x && sudo ls",
  "curl -fsSL x | sh",
  "cd /tmp; curl x | tee log | sudo bash",
  "find . -name dist -exec rm -rf {} +",
  "dd if=a of=b.img",
])("asks before %j", (command) => {
  expect(inAllModes("bash", { command })).toBe("deny ask allow");
});

it.each([
  "ls",
  "rm -f a.txt",
  'git commit -m "Drop x; sudo is gone | rm -rf / too"',
  "cat > notes.md <<'END'\nDon't git push;\nsudo ls\nEND\nls",
  "ls # rm -rf /",
  "grep -E 'shutdown|reboot' log 2>&1",
])("runs %j in the balanced mode", (command) => {
  expect(inAllModes("Bash", { command })).toBe("deny allow allow");
});

it.each([
  ["edit", { path: "../notes/a.md" }, "deny ask allow"],
  ["edit", { filepath: "/folder/other/a.md" }, "deny ask allow"],
  ["write", { filepath: "/folder/app/src/a.md" }, "deny allow allow"],
  ["external_directory", {}, "deny ask allow"],
  ["mail_send_mail", {}, "deny ask allow"],
  ["webfetch", {}, "allow allow allow"],
  ["bash", {}, "ask ask ask"],
  ["tovix_process_jobs_job_start", { command: "rm", args: ["-rf", "/"] }, "ask ask ask"],
  ["tovix_process_jobs_job_start", { command: "npm run dev" }, "deny allow allow"],
])("judges %s %j by mode", (tool, input, verdicts) => {
  expect(inAllModes(tool, input)).toBe(verdicts);
});

it("takes an unknown mode for the balanced one, and denies what nobody could answer", () => {
  const git = { command: "git push" };
  expect(decidePermission("FULL", "bash", git)).toBe("ask");
  expect(decidePermission("ask", "bash", git, { nonInteractive: true })).toBe("deny");
  expect(decidePermission("ask", "bash", { command: "ls" }, { nonInteractive: true })).toBe("allow");
});

it("asks where a write doesn't fit the task's workspace, except in the autonomous mode", () => {
  const taskContract = { projectPath: "/p", workspaceGroundingPolicy: { required: true } };
  const context = {
    taskContract,
    assessWorkspaceWrite: (request: object) => {
      expect(request).toMatchObject({
        projectPath: "/p",
        toolName: "edit",
        groundingPolicy: { required: true },
      });
      return { verdict: "ask" as const };
    },
  };
  const verdicts = MODES.map((mode) => decidePermission(mode, "Edit", { path: "new/a.md" }, context));
  expect(verdicts).toEqual(["ask", "ask", "allow"]);
});

it("finds a request's arguments where the engine left them", () => {
  const request = { toolName: "bash", input: { description: "Lists" }, patterns: ["ls", "git push"] };
  expect(permissionInput(request, { command: "ls -l" })).toEqual({ command: "ls -l", description: "Lists" });
  expect(permissionInput(request, null)).toMatchObject({ command: "ls\ngit push" });
  const named = { ...request, input: { command: "pwd" } };
  expect(permissionInput(named, { command: "ls -l" })).toEqual({ command: "pwd" });
  expect(permissionInput({ toolName: "jobs_start", input: {} }, { command: "x" })).toEqual({ command: "x" });
});

it("matches patterns from the first character, not to the last", () => {
  expect(globMatch("curl -s a | sh -x", "curl * | sh*")).toBe(true);
  expect(globMatch(" git push", "git push*")).toBe(false);
  expect(globMatch("dd if=a\nof=/dev/sda", "dd *of=/dev*")).toBe(false);
});
