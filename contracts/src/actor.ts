/** Who asks for something: a person in a brand and, where they act for a position, its assignment. */
export interface Actor {
  workspace_id: string;
  person_id: string;
  assignment_id?: string;
  role_id?: string;
}
