import { expect, it } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { checked } from "../evidence-fixture.ts";

it("goes through a long conversation once, however many files an answer names", async () => {
  let readings = 0;
  const files = {
    toJSON: () => {
      readings += 1;
      return ["other.md"];
    },
  };
  const names = Array.from({ length: 300 }, (_, index) => `part-${index}.md`);
  const assistant = `I have saved these: ${names.join(", ")}.`;
  const result = await checked({
    userText: "Save all parts",
    assistant,
    taskContract: null,
    workspacePath: folderForFile("parts "),
    turnsSoFar: () => [{ user: { files } }],
  });
  expect([result.assistant.slice(assistant.length), readings]).toEqual([
    expect.stringContaining("`part-0.md`"),
    1,
  ]);
});
