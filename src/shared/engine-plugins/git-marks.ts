/** What git has begun and somebody has to end, by what stands in its store as long. A rebase may merge and pick on its way. */
export const GIT_MARKS = {
  "rebase-apply/applying": "am",
  "rebase-apply": "rebase",
  "rebase-merge": "rebase",
  MERGE_HEAD: "merge",
  CHERRY_PICK_HEAD: "cherry-pick",
  REVERT_HEAD: "revert",
};

/** Each names a commit with the user's open changes, which git itself has put aside until then, and which is in no stash yet. */
export const GIT_AUTOSTASHES = ["rebase-merge/autostash", "rebase-apply/autostash", "MERGE_AUTOSTASH"];
