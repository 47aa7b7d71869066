export interface ClipIssue {
  code: string;
  /** The number in the shot's marker; 0 for the whole clip. */
  shot: number;
  issue_type: string;
  reason: string;
  suggestion: string;
}

/** The type begins with the code. */
export const issue = (issue_type: string, reason: string, suggestion: string, shot = 0): ClipIssue => ({
  code: issue_type.split(" ")[0],
  shot,
  issue_type,
  reason,
  suggestion,
});
