import type postgres from "postgres";
import type { SqlDriver, SqlExecutor, SqlParameter, SqlRow, SqlStatement } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import { rewritePlaceholders, splitStatements } from "./sql-text.ts";
import { translateSql } from "./sql-translation.ts";
import { assertOutsideTransaction, runInTransaction } from "./transaction-scope.ts";
import { hasBrokenLogin } from "./url-login.ts";

export interface PostgresDriverOptions {
  url: string;
  /** Where unqualified tables live. It is created when it is missing. */
  schema?: string;
  /** The most connections at a time. */
  max?: number;
  /** In seconds. */
  connectTimeout?: number;
  ssl?: postgres.Options<PostgresTypes>["ssl"];
}

interface PostgresTypes extends Record<string, postgres.PostgresType> {
  bigint: postgres.PostgresType<number>;
}

type Client = Pick<postgres.Sql, "unsafe">;

const SCHEMA_NAME = /^[a-z_][a-z0-9_]{0,62}$/;
const CLOSE_GRACE_SECONDS = 5;
const FAILED_CLOSE_GRACE_SECONDS = 1;
const UNIQUE_VIOLATION = "23505";
const EXCLUSION_VIOLATION = "23P01";
/** Schema, table or type, and the catalogue's own uniqueness. */
const CREATED_MEANWHILE = ["42P06", "42P07", "42710", UNIQUE_VIOLATION];

/** Connects, and gives the driver once the server has answered. */
export async function openPostgresDriver(options: PostgresDriverOptions): Promise<PostgresDriver> {
  const { url, schema } = options;
  if (hasBrokenLogin(url)) {
    throw new SqlDriverError('illegal postgres url: percent-encode "/", "?" and "#" in its password', "invalid_input");
  }
  const { default: connect } = await import("postgres");
  if (schema !== undefined) {
    if (!SCHEMA_NAME.test(schema)) throw new SqlDriverError(`illegal postgres schema name: ${schema}`, "invalid_input");
    const setup = connect(url, { ...baseOptions(options), max: 1 });
    await answerOf(setup, `CREATE SCHEMA IF NOT EXISTS "${schema}"`);
    await abandon(setup);
  }
  const connection = schema === undefined ? {} : { connection: { search_path: schema } };
  const pool = connect(url, { ...baseOptions(options), ...connection });
  await answerOf(pool, "SELECT 1");
  return new PostgresDriver(pool);
}

function baseOptions({ max = 8, connectTimeout = 10, ssl }: PostgresDriverOptions): postgres.Options<PostgresTypes> {
  return {
    max,
    connect_timeout: connectTimeout,
    onnotice: () => {},
    // Whole numbers and their sums read the same as from SQLite.
    types: { bigint: { to: 20, from: [20, 1700], serialize: String, parse: Number } },
    ...(ssl === undefined ? {} : { ssl }),
  };
}

/** Without an answer the pool is closed. */
async function answerOf(pool: postgres.Sql, text: string): Promise<void> {
  try {
    await send(pool, text);
  } catch (error) {
    await abandon(pool);
    throw new SqlDriverError(`cannot reach postgres: ${failureText(error)}`, "backend_error", { cause: error });
  }
}

/** Of two that create the same thing at once, PostgreSQL fails one in spite of IF NOT EXISTS. By then it exists. */
async function send(client: Client, text: string, parameters: Exclude<SqlParameter, boolean>[] = []) {
  try {
    return await client.unsafe(text, parameters);
  } catch (error) {
    if (!/\bIF NOT EXISTS\b/i.test(text) || !CREATED_MEANWHILE.includes(String(stateOf(error)))) throw error;
    return client.unsafe(text, parameters);
  }
}

async function abandon(pool: postgres.Sql): Promise<void> {
  // The earlier outcome matters, not a failure to close the connection.
  await pool.end({ timeout: FAILED_CLOSE_GRACE_SECONDS }).catch(() => {});
}

class PgExecutor implements SqlExecutor {
  readonly dialect = "postgres";
  private readonly client: Client;

  constructor(client: Client) {
    this.client = client;
  }

  prepare<Row = SqlRow>(text: string): SqlStatement<Row> {
    const translated = rewritePlaceholders(translateSql(text, "postgres"));
    const execute = (parameters: SqlParameter[]) => this.execute<Row>(translated, parameters);
    return {
      run: async (...parameters) => ({ changes: (await execute(parameters)).count }),
      get: async (...parameters) => (await execute(parameters))[0],
      all: async (...parameters) => [...(await execute(parameters))],
    };
  }

  async exec(text: string): Promise<void> {
    for (const statement of splitStatements(text)) await this.execute(translateSql(statement, "postgres"), []);
  }

  protected async execute<Row>(text: string, parameters: SqlParameter[]): Promise<Row[] & { count: number }> {
    try {
      // The statement's author vouches for the type of its rows.
      return (await send(this.client, text, parameters.map(bound))) as unknown as Row[] & { count: number };
    } catch (error) {
      throw wrapError(error);
    }
  }
}

export class PostgresDriver extends PgExecutor implements SqlDriver {
  private readonly pool: postgres.Sql;
  private closed: Promise<void> | undefined;

  constructor(pool: postgres.Sql) {
    super(pool);
    this.pool = pool;
  }

  async transaction<T>(fn: (executor: SqlExecutor) => Promise<T>): Promise<T> {
    assertOutsideTransaction(this);
    let failure: { error: unknown } | undefined;
    try {
      const outcome = await this.pool.begin(async (client) => {
        try {
          return { value: await runInTransaction(this, () => fn(new PgExecutor(client))) };
        } catch (error) {
          failure = { error };
          throw error;
        }
      });
      return (outcome as { value: T }).value;
    } catch (error) {
      // What `fn` raised belongs to its caller, who may know it by its class.
      throw failure ? failure.error : wrapError(error);
    }
  }

  close(): Promise<void> {
    this.closed ??= this.pool.end({ timeout: CLOSE_GRACE_SECONDS });
    return this.closed;
  }

  protected override async execute<Row>(text: string, parameters: SqlParameter[]): Promise<Row[] & { count: number }> {
    assertOutsideTransaction(this);
    return super.execute<Row>(text, parameters);
  }
}

function bound(parameter: SqlParameter): Exclude<SqlParameter, boolean> {
  return typeof parameter === "boolean" ? Number(parameter) : parameter;
}

function stateOf(error: unknown): unknown {
  return error instanceof Error && "code" in error ? error.code : undefined;
}

function wrapError(error: unknown): SqlDriverError {
  const state = stateOf(error);
  const code = state === UNIQUE_VIOLATION || state === EXCLUSION_VIOLATION ? "conflict" : "backend_error";
  return new SqlDriverError(failureText(error), code, { cause: error });
}

/** The error of a refused connection can have an empty message. */
function failureText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (error.message !== "") return error.message;
  return "code" in error ? String(error.code) : error.name;
}
