package app.quillmere.execution

import com.facebook.react.bridge.ReactContext
import com.facebook.react.bridge.UiThreadUtil
import expo.modules.kotlin.functions.Queues
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

/**
 * Implements `AgentExecutionModule` of src/platform/platform.ts. Everything in this package runs
 * on the main thread, so nothing needs a lock.
 */
class AgentExecutionModule : Module() {
  private var lastRun: BackgroundRun? = null

  override fun definition() = ModuleDefinition {
    Name("QuillmereAgentExecution")
    Events("onExecutionStop")

    AsyncFunction("start") { runId: String -> start(runId) }.runOnQueue(Queues.MAIN)

    // Nothing here waits for the task to take up the run.
    AsyncFunction("acknowledge") { _: String -> }

    AsyncFunction("update") { runId: String, status: String ->
      BackgroundRun.find(runId)?.update(status) ?: Unit
    }.runOnQueue(Queues.MAIN)

    AsyncFunction("finish") { runId: String, _: String ->
      BackgroundRun.find(runId)?.finish() ?: Unit
    }.runOnQueue(Queues.MAIN)

    // The author may just have allowed notifications; Android doesn't show one that it dropped.
    OnActivityEntersForeground { lastRun?.service?.showStatus() }

    // The script is gone, as after a reload, and will never finish its run.
    OnDestroy { UiThreadUtil.runOnUiThread { lastRun?.finish() } }
  }

  private fun start(runId: String) {
    val context = appContext.reactContext as ReactContext
    lastRun = BackgroundRun.start(context, runId) { reason ->
      sendEvent("onExecutionStop", mapOf("runId" to runId, "reason" to reason))
    }
  }
}
