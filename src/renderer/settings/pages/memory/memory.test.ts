import { expect, test } from "vitest";
import { startPageBench } from "../../../base/testing/bench.ts";
import { useSheet } from "../../testing/sheet-fixture.ts";

const { inPage, at, calls, textOf, answer, open } = useSheet(() =>
  startPageBench({ entry: "settings/testing/entry.ts" }),
);

const MEMORY = {
  ok: true,
  sessionId: "a",
  learned: [{ key: "mailit", text: "Mail it", createdAt: "", line: 1, imported: true }],
  proposals: [{ key: "euros", text: "Use euros", source: "user_correction", status: "proposed" }],
  preferences: { disabledKinds: [] },
  categories: ["evidence_gap", "new_kind"],
};

test("says why there is nothing to show", async () => {
  await open("memory");
  await textOf(".settings-note").toContain("Open a conversation");
  await inPage((base) => base.store.set("activeSessionId", "a"));
  await answer("listMemory", { ok: false, error: "NO_SESSION" });
  await open("memory");
  await textOf(".settings-note").toBe("The memory could not be read. Try again.");
});

test("acts on the conversation whose lists it shows, and keeps no switch that was not stored", async () => {
  await inPage((base) => base.store.set("activeSessionId", "a"));
  await answer("listMemory", MEMORY);
  await answer("setMemoryCategoryEnabled", { ok: false, error: "DISK_FULL" });
  await open("memory");
  await at("#memoryCategoryList").getByLabel("new_kind").click();
  await textOf(".toast-msg").toBe("The change could not be saved. Try again.");
  await expect.poll(() => at("#memoryCategory-new_kind").isChecked()).toBe(true);

  await inPage((base) => base.store.set("activeSessionId", "b"));
  const members = ["rememberConvention", "approveMemoryProposal", "clearLearnedMemory"] as const;
  for (const member of members) await answer(member, { ok: true });
  await at("#memoryLearnedList").getByRole("button", { name: "Accept" }).click();
  await at("#memoryProposalList").getByRole("button", { name: "Remember" }).click();
  await at("#memoryClearLearnedBtn").click();
  await at("[role=alertdialog]").getByRole("button", { name: "Remove all" }).click();
  await expect
    .poll(() => Promise.all(members.map((member) => calls(member))))
    .toEqual([[["a", "Mail it"]], [["a", "euros"]], [["a"]]]);
});
