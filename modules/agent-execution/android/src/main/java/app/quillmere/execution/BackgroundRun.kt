package app.quillmere.execution

import android.content.Intent
import android.util.Log
import com.facebook.react.bridge.Arguments
import com.facebook.react.bridge.ReactContext
import com.facebook.react.jstasks.HeadlessJsTaskConfig
import com.facebook.react.jstasks.HeadlessJsTaskContext

/**
 * One run: a headless task, which keeps the script's timers going, and a foreground service, which
 * keeps the process alive.
 *
 * The task is started and finished here, not by a `HeadlessJsTaskService`. So the run goes on when
 * Android refuses the service, and the task does end: React Native 0.85 doesn't register
 * `HeadlessJsTaskSupport`, through which a script would report that.
 */
internal class BackgroundRun private constructor(
  private val context: ReactContext,
  val id: String,
  private val taskId: Int,
  private val onStop: (reason: String) -> Unit,
) {
  var status = "running"
    private set

  /** Null until the service is in the foreground, and once it no longer serves this run. */
  var service: AgentExecutionService? = null

  fun update(newStatus: String) {
    status = newStatus
    service?.showStatus()
  }

  /** Asks the script to stop; it saves what it has and then finishes the run. */
  fun requestStop(reason: String) {
    if (current === this) attempt("report a stop") { onStop(reason) }
  }

  fun finish() {
    if (current !== this) return
    current = null
    service = null
    attempt("stop the service") { context.stopService(serviceIntent()) }
    HeadlessJsTaskContext.getInstance(context).finishTask(taskId)
  }

  fun serviceIntent(): Intent =
    Intent(context, AgentExecutionService::class.java).putExtra(RUN_ID, id)

  companion object {
    const val RUN_ID = "runId"

    var current: BackgroundRun? = null
      private set

    fun find(id: String?): BackgroundRun? = current?.takeIf { it.id == id }

    fun start(context: ReactContext, id: String, onStop: (reason: String) -> Unit): BackgroundRun {
      current?.finish() // the script runs one at a time, so it has abandoned this one
      val payload = Arguments.createMap().apply { putString(RUN_ID, id) }
      val task = HeadlessJsTaskConfig("QuillmereAgentExecution", payload, isAllowedInForeground = true)
      val taskId = HeadlessJsTaskContext.getInstance(context).startTask(task)
      val run = BackgroundRun(context, id, taskId, onStop)
      current = run
      // Not startForegroundService: after that call, Android kills an app whose service stops
      // before it has reached the foreground. Runs begin in the visible app, where both work.
      attempt("start the service") { context.startService(run.serviceIntent()) }
      return run
    }
  }
}

/** Logs a refusal instead of throwing it, since no run depends on the service. */
internal fun attempt(what: String, action: () -> Unit): Boolean =
  try {
    action()
    true
  } catch (refusal: Exception) {
    Log.w("QuillmereExecution", "Could not $what.", refusal)
    false
  }
