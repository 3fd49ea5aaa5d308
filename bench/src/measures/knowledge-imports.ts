/*
 * Measures how the time of a spreadsheet import grows with ten times the rows. Each timing starts
 * a server of its own, uploads a CSV file and asks for the job's state until it is no longer
 * running. Growth in step with the rows would give a ratio of about 10, so the limit of 15 leaves
 * some room but catches quadratic growth, which would give about 100.
 */
import { dataOf, startTestServer } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";

/** From the upload until every row is in force, on a new server. After `questions` rows the next product begins. */
async function timeToImport(rows: number, questions = rows): Promise<number> {
  // The server hands its clean-up steps to this list. They run in the finally block, so a failed
  // import doesn't leave the server behind.
  const endings: (() => unknown)[] = [];
  const server = await startTestServer({ after: (end) => void endings.push(end) });
  async function importSheet(name: string, count: number): Promise<void> {
    // With 25 questions, row 27 asks question 2 about product L1, and 5,000 rows cover 200
    // products. By default the questions are as many as the rows, so the sheet asks each one once,
    // all about L0.
    const lines = Array.from(
      { length: count },
      (_, n) => `${name} 的第 ${n % questions} 个问题？,请看说明书第 ${n} 页。,L${Math.floor(n / questions)}`,
    );
    const body = new FormData();
    body.set("file", new File([["问题,答案,型号", ...lines].join("\n")], `${name}.csv`));
    const answer = await server.owner.fetch("/v1/knowledge/uploads", { method: "POST", body });
    const { import_id } = ((await answer.json()) as { data: { import_id: string } }).data;
    const jobNow = () =>
      dataOf(server.owner.get<{ state: string; learned: number }>(`/v1/knowledge/imports/${import_id}`));
    let job = await jobNow();
    // Asks again without a pause, so the end of the job is noticed within about one request.
    while (job.state === "running") job = await jobNow();
    if (job.state !== "done" || job.learned !== count) throw new Error(`Only ${job.learned} rows were imported.`);
  }
  try {
    // A first small import stays outside the clock, so one-time costs don't weigh on the shorter
    // timing.
    await importSheet("warm-up", 200);
    const start = performance.now();
    await importSheet("faq", rows);
    return performance.now() - start;
  } finally {
    for (const end of endings) await end();
  }
}

export const measures: Measure[] = [
  {
    name: "importing 5,000 FAQ rows, against importing 500",
    limit: 15,
    prepare: () => ({ ratio: async () => (await timeToImport(5000)) / (await timeToImport(500)) }),
  },
  {
    name: "importing 25 questions for 200 products, against for 20",
    limit: 15,
    prepare: () => ({ ratio: async () => (await timeToImport(5000, 25)) / (await timeToImport(500, 25)) }),
  },
];
