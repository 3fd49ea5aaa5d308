/** The packaged role behind a company's copy ("dtc.support-custom-2") or behind one major version ("dtc.support@1"). */
export function baseRoleId(role_id: string): string {
  let base = role_id.replace(/@\d+$/, "");
  for (;;) {
    // A copy of a copy carries the suffix twice.
    const start = base.lastIndexOf("-custom");
    if (start <= 0 || !/^-custom(-\d+)?$/.test(base.slice(start))) return base;
    base = base.slice(0, start);
  }
}
