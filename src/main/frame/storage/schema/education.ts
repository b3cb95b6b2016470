/*
 * Makes the tables that follow a curriculum from its proposal through modules, sources and runs to
 * scenarios, graded attempts, spot checks and graduation. Afterwards it writes into `workflows`
 * what was studied with each workflow that has no such note yet. The tables `workflows`, with its
 * column `study`, and `agents` have to exist before that.
 */
import { db } from '../db.ts'

/** What agents are to learn, from which pages, and how each pass through it went. Nothing here is ever deleted. */
export function prepareEducationTables(): void {
  // These statements leave an existing table as it is, so a column written into one of them
  // reaches new databases only; others need `addColumns`. Modules, sources and attempts refer to
  // the rows they build on, which therefore have to be written first while foreign keys are
  // checked. Runs, rubrics, spot checks and graduations hold plain ids that nothing checks. An
  // attempt keeps the version of its rubric beside the id. The index dropped here makes way for
  // one that also holds the time, so the attempts of a run can be read in order without sorting.
  db.exec(`
    CREATE TABLE IF NOT EXISTS curricula (
      id TEXT PRIMARY KEY,
      agent_id TEXT NOT NULL,
      domain TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'proposed',
      chosen_path TEXT,
      thresholds_json TEXT NOT NULL DEFAULT '{}',
      cost_estimate_json TEXT NOT NULL DEFAULT '{}',
      gaps_json TEXT NOT NULL DEFAULT '[]',
      created_at TEXT NOT NULL,
      ratified_at TEXT,
      rejection_reason TEXT
    );
    CREATE TABLE IF NOT EXISTS curriculum_modules (
      id TEXT PRIMARY KEY,
      curriculum_id TEXT NOT NULL REFERENCES curricula (id),
      path_label TEXT NOT NULL,
      module_order INTEGER NOT NULL,
      title TEXT NOT NULL,
      objectives_json TEXT NOT NULL,
      practice_tier INTEGER NOT NULL,
      assessment_design TEXT NOT NULL,
      threshold TEXT NOT NULL,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_curriculum_modules ON curriculum_modules (curriculum_id);
    CREATE TABLE IF NOT EXISTS curriculum_sources (
      id TEXT PRIMARY KEY,
      module_id TEXT NOT NULL REFERENCES curriculum_modules (id),
      url TEXT NOT NULL,
      retrieved_at TEXT NOT NULL,
      provenance_class TEXT NOT NULL,
      local_path TEXT NOT NULL,
      hash TEXT NOT NULL,
      source_type TEXT NOT NULL DEFAULT 'reference'
    );
    CREATE INDEX IF NOT EXISTS idx_curriculum_sources ON curriculum_sources (module_id);
    CREATE TABLE IF NOT EXISTS curriculum_module_runs (
      id TEXT PRIMARY KEY,
      curriculum_id TEXT NOT NULL,
      module_id TEXT NOT NULL,
      workflow_id TEXT NOT NULL,
      run_id TEXT NOT NULL,
      learner_agent_id TEXT NOT NULL,
      hr_agent_id TEXT NOT NULL,
      ingestion_json TEXT NOT NULL,
      quiz_json TEXT,
      digest_json TEXT,
      narrow_scope_json TEXT,
      status TEXT NOT NULL DEFAULT 'running',
      created_at TEXT NOT NULL,
      completed_at TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_curriculum_runs ON curriculum_module_runs (curriculum_id);
    CREATE INDEX IF NOT EXISTS idx_curriculum_runs_module ON curriculum_module_runs (module_id);
    CREATE INDEX IF NOT EXISTS idx_curriculum_runs_status ON curriculum_module_runs (status);
    CREATE TABLE IF NOT EXISTS curriculum_rubrics (
      id TEXT PRIMARY KEY,
      module_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      criteria_json TEXT NOT NULL,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_curriculum_rubrics ON curriculum_rubrics (module_id);
    CREATE TABLE IF NOT EXISTS curriculum_scenario_sets (
      id TEXT PRIMARY KEY,
      module_id TEXT NOT NULL,
      module_run_id TEXT NOT NULL,
      scenarios_json TEXT NOT NULL,
      created_at TEXT NOT NULL,
      -- With which an assessment goes on that has broken off.
      rubric_id TEXT REFERENCES curriculum_rubrics (id)
    );
    CREATE INDEX IF NOT EXISTS idx_curriculum_scenario_sets ON curriculum_scenario_sets (module_run_id);
    CREATE TABLE IF NOT EXISTS curriculum_scenario_attempts (
      id TEXT PRIMARY KEY,
      module_run_id TEXT NOT NULL,
      rubric_id TEXT NOT NULL REFERENCES curriculum_rubrics (id),
      rubric_version INTEGER NOT NULL,
      scenario_n INTEGER NOT NULL,
      kind TEXT NOT NULL,
      author_agent_id TEXT NOT NULL,
      grader_agent_id TEXT NOT NULL,
      scenario_prompt TEXT NOT NULL,
      answer TEXT NOT NULL,
      scores_json TEXT NOT NULL,
      grader_reasoning TEXT NOT NULL,
      total REAL NOT NULL,
      max REAL NOT NULL,
      passed INTEGER NOT NULL,
      created_at TEXT NOT NULL
    );
    DROP INDEX IF EXISTS idx_curriculum_attempts;
    CREATE INDEX IF NOT EXISTS idx_curriculum_attempts_time ON curriculum_scenario_attempts (module_run_id, created_at);
    CREATE INDEX IF NOT EXISTS idx_curriculum_attempts_rubric ON curriculum_scenario_attempts (rubric_id);
    CREATE TABLE IF NOT EXISTS education_usage (
      id TEXT PRIMARY KEY,
      caller TEXT NOT NULL,
      tokens_in INTEGER NOT NULL,
      tokens_out INTEGER NOT NULL,
      created_at TEXT NOT NULL,
      module_run_id TEXT
    );
    CREATE TABLE IF NOT EXISTS curriculum_spot_checks (
      id TEXT PRIMARY KEY,
      module_run_id TEXT NOT NULL,
      attempt_id TEXT NOT NULL,
      rubric_id TEXT NOT NULL,
      rubric_version INTEGER NOT NULL,
      blind INTEGER NOT NULL DEFAULT 1,
      requested_under TEXT NOT NULL,
      checker_scores_json TEXT,
      grader_scores_json TEXT NOT NULL,
      agreement_json TEXT,
      created_at TEXT NOT NULL,
      submitted_at TEXT,
      skipped_at TEXT,
      skip_reason TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_curriculum_spot_checks ON curriculum_spot_checks (module_run_id);
    CREATE TABLE IF NOT EXISTS curriculum_graduations (
      id TEXT PRIMARY KEY,
      curriculum_id TEXT NOT NULL,
      scope_json TEXT NOT NULL,
      numbers_json TEXT NOT NULL,
      evidence_json TEXT NOT NULL,
      graduated_at TEXT NOT NULL
    )`)
  // Comes last, as it reads the runs, curricula and modules, which in a new database have only
  // just been made.
  nameStudies()
}

/**
 * Adds to the workflows of earlier versions what is studied with them. A module that was declared not run refers to
 * another one's workflow, so the first module of a workflow counts.
 */
function nameStudies(): void {
  // For each workflow without a note, takes the run with the lowest `rowid`, which is the one
  // inserted first: of runs 3 and 8 with the same workflow, 3 counts. The result is text such as
  // {"subject":"Law","module":2,"learner":"Ada"}. An agent that no longer exists leaves the
  // learner empty, but a missing curriculum or module yields no row for that run. If no run is
  // left, `study` stays null and the next start tries again. Notes already there aren't touched,
  // so later changes to an agent's name don't reach them.
  db.run(
    `UPDATE workflows SET study = (
       SELECT json_object('subject', domain, 'module', module_order, 'learner', coalesce(agents.name, ''))
       FROM curriculum_module_runs AS runs
       JOIN curricula ON curricula.id = runs.curriculum_id
       JOIN curriculum_modules AS modules ON modules.id = module_id
       LEFT JOIN agents ON agents.id = learner_agent_id
       WHERE workflow_id = workflows.id ORDER BY runs.rowid LIMIT 1)
     WHERE study IS NULL AND name GLOB 'curriculum:*'`,
  )
}
