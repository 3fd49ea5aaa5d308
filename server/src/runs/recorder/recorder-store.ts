/*
 * Keeps runs, steps, calls and incidents as four kinds of record in one SQLite file. A run is
 * filed with its role and start time as filter columns, and the other three with the id of their
 * run, which is how they are listed again. The add methods look for the id first and leave a
 * record that is already there alone, while `putRun` and `reviseCall` write without that look,
 * since they carry a changed state.
 */
import type { FilterColumns, Store, StoredRecords } from "@plenvaro/core";
import type { Incident, RecordedCall, RecordedRun, RecordedStep } from "./records.ts";

export interface RunWindow {
  since: string;
  /** A run that starts at this time is no longer in it. */
  until: string;
  role?: string | undefined;
}

/** What the recorder saw of a brand's runs. Steps, calls and incidents are listed in the order in which they came. */
export class RecorderStore {
  private readonly file: Store;
  private readonly runs: StoredRecords<{ id: string; run: RecordedRun }, FilterColumns>;
  private readonly steps: StoredRecords<RecordedStep, FilterColumns>;
  private readonly calls: StoredRecords<RecordedCall, FilterColumns>;
  private readonly incidents: StoredRecords<Incident, FilterColumns>;

  /** The file was opened with `RECORDER_MIGRATIONS`. */
  constructor(file: Store) {
    const ofRun = ({ run_id }: { run_id: string }): FilterColumns => ({ run_id });
    this.file = file;
    // The start is held in milliseconds, so windows compare as numbers rather than as date text.
    this.runs = file.records("runs", ({ run }) => ({ role_id: run.role_id, started_ms: Date.parse(run.started_at) }));
    this.steps = file.records<RecordedStep, FilterColumns>("steps", ofRun);
    this.calls = file.records<RecordedCall, FilterColumns>("calls", ofRun);
    this.incidents = file.records<Incident, FilterColumns>("incidents", ofRun);
  }

  putRun(run: RecordedRun): void {
    this.runs.put({ id: run.run_id, run });
  }

  getRun(run_id: string): RecordedRun | undefined {
    return this.runs.get(run_id)?.run;
  }

  runsBetween({ since, until, role }: RunWindow): RecordedRun[] {
    // Without a role, null is bound and `coalesce` compares `role_id` with itself, so each role
    // matches.
    const condition = "started_ms >= ? AND started_ms < ? AND role_id = coalesce(?, role_id)";
    return this.runs.select(condition, Date.parse(since), Date.parse(until), role ?? null).map(({ run }) => run);
  }

  /** The newest first. */
  recentRuns(limit: number): RecordedRun[] {
    // Runs that started in the same millisecond are ordered by rowid, so the limit cuts them the
    // same way each time.
    const newest = this.file.prepare<{ id: string }>(
      "SELECT id FROM runs ORDER BY started_ms DESC, rowid DESC LIMIT ?",
    );
    return newest.all(limit).flatMap(({ id }) => this.getRun(id) ?? []);
  }

  addStep(step: Omit<RecordedStep, "step">): void {
    // The number comes from a count, so the look for a known id must come first: after three steps
    // a new one gets 4, and a repeated event uses up no number.
    if (!this.steps.get(step.id)) this.steps.put({ ...step, step: this.nextStepNo(step.run_id) });
  }

  stepsOf(run_id: string): RecordedStep[] {
    return this.steps.list({ run_id });
  }

  nextStepNo(run_id: string): number {
    const steps = this.file.prepare<{ count: number }>("SELECT count(*) AS count FROM steps WHERE run_id = ?");
    return (steps.get(run_id)?.count ?? 0) + 1;
  }

  addCall(call: RecordedCall): void {
    if (!this.calls.get(call.id)) this.calls.put(call);
  }

  reviseCall(call: RecordedCall): void {
    this.calls.put(call);
  }

  callsOf(run_id: string): RecordedCall[] {
    return this.calls.list({ run_id });
  }

  /** A model may give several calls one id. Calls are stored unsealed, so the database can look into them. */
  latestCall(run_id: string, call_id: string): RecordedCall | undefined {
    // The highest rowid picks the call filed last under this id. With no match `max` gives null,
    // no row is equal to it, and the result is undefined.
    const latest = "rowid = (SELECT max(rowid) FROM calls WHERE run_id = ? AND json ->> 'call_id' = ?)";
    return this.calls.select(latest, run_id, call_id)[0];
  }

  addIncident(incident: Incident): void {
    if (!this.incidents.get(incident.id)) this.incidents.put(incident);
  }

  incidentsOf(run_id: string): Incident[] {
    return this.incidents.list({ run_id });
  }

  transaction(write: () => void): void {
    this.file.transaction(write);
  }
}
