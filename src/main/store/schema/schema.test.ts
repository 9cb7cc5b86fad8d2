import { expect, it } from "vitest";
import { openMessageDatabase } from "./index.ts";

it("opens", () => {
  const db = openMessageDatabase(":memory:");
  console.log(
    db.pragma("user_version"),
    JSON.stringify(
      db.all("select type, count(*) n from sqlite_schema where name not like 'sqlite_%' group by type"),
    ),
  );
  db.run(
    "INSERT INTO messages (session_id,seq,id,role,created_at,preview) VALUES ('s',1,'m','user',1,'hello world')",
  );
  expect(db.all("select rowid from messages_fts where messages_fts match 'world'")).toHaveLength(1);
  expect(db.all("pragma foreign_key_check")).toEqual([]);
  console.log(
    JSON.stringify(
      db.all(
        "explain query plan select id from runtime_events where length(payload_json) > 200 and type in ('process.event', 'subagent.event', 'tool.started', 'tool.input.done', 'tool.done', 'user.committed','assistant.final', 'turn.completed', 'turn.failed', 'turn.interrupted', 'turn.stalled') order by length(payload_json) desc limit 20",
      ),
    ),
  );
});
