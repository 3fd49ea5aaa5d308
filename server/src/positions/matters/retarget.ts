import type { Work } from "@plenvaro/work";

export interface Retarget {
  from: string;
  to: string;
  /** Only the matters of this role. */
  role_id?: string;
  to_name?: string;
}

/** The matters of a position follow it to the one that replaces it. Gives how many were moved. */
export function retargetPositionMatters(work: Work, { from, to, role_id, to_name }: Retarget, now: string): number {
  const moved = [...work.listMatters(), ...work.listMatters({ quick: true })].filter(
    (matter) => matter.position_template_id === from && (role_id === undefined || matter.role_id === role_id),
  );
  const text = to_name === undefined ? "岗位调整：这件事跟着改归了新的岗位" : `岗位调整：这件事改归「${to_name}」`;
  for (const matter of moved) {
    work.store.putMatter({ ...matter, position_template_id: to, updated_at: now });
    const ref = { type: "position", id: to };
    work.appendEvent(matter.id, { kind: "status", text, actor: { kind: "system", id: "org" }, ref });
  }
  return moved.length;
}
