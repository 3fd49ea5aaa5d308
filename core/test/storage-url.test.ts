import assert from "node:assert/strict";
import { test } from "node:test";
import { describeUrl } from "../src/sql.ts";

test("a storage address tells the database and shows no login", () => {
  const cases: [url: string, dialect: string, display: string][] = [
    ["PostgreSQL://ann:secret@db.example:6543/app?ssl=1", "postgres", "db.example:6543/app"],
    ["postgres://db.example/app", "postgres", "db.example:5432/app"],
    ["postgres://ann:secret@:x/app", "postgres", "postgres"],
    ["postgres://ann:12/secret@db.example/app", "postgres", "postgres"],
    ["postgres://ann:12#secret@db.example/app", "postgres", "postgres"],
    ["postgres://db.example/app?user=ann@brand", "postgres", "db.example:5432/app"],
    ["SQLite:data.db", "sqlite", "data.db"],
    ["sqlite:///srv/data.db", "sqlite", "/srv/data.db"],
    ["file:///srv/my%20data.db", "sqlite", "/srv/my data.db"],
    ["C:\\data\\data.db", "sqlite", "C:\\data\\data.db"],
    ["/srv/data.db", "sqlite", "/srv/data.db"],
  ];
  for (const [url, dialect, display] of cases) assert.deepEqual(describeUrl(url), { dialect, display });
  assert.throws(() => describeUrl("mysql://ann:secret@db/app"), {
    code: "invalid_input",
    message: "unsupported storage url scheme: mysql",
  });
});
