package app.quillmere.execution

import android.app.Notification
import android.app.NotificationChannel
import android.app.NotificationManager
import android.app.PendingIntent
import android.app.Service
import android.content.Context
import android.content.Intent
import android.os.Build
import android.os.IBinder
import android.os.PowerManager

private const val ACTION_STOP = "app.quillmere.execution.STOP"
private const val CHANNEL_ID = "agent-execution"
private const val NOTIFICATION_ID = 1

/** Keeps the process alive during a run, with a quiet notification that can stop it. */
class AgentExecutionService : Service() {
  /** Not always the current run: the next may begin before this service is destroyed. */
  private var servedRun: BackgroundRun? = null

  private val notifications by lazy {
    getSystemService(Context.NOTIFICATION_SERVICE) as NotificationManager
  }
  private val wakeLock by lazy {
    (getSystemService(Context.POWER_SERVICE) as PowerManager)
      .newWakeLock(PowerManager.PARTIAL_WAKE_LOCK, "quillmere:agent-execution")
      .apply { setReferenceCounted(false) }
  }

  override fun onBind(intent: Intent?): IBinder? = null

  override fun onStartCommand(intent: Intent?, flags: Int, startId: Int): Int {
    // Null when the run has finished meanwhile, or belonged to an earlier process.
    val run = BackgroundRun.find(intent?.getStringExtra(BackgroundRun.RUN_ID))
    when {
      run != null && intent?.action == ACTION_STOP -> run.requestStop("requested")
      run != null -> serve(run)
    }
    if (BackgroundRun.current?.service !== this) stopSelf(startId)
    return Service.START_NOT_STICKY // a run lives in the script's memory and cannot be resumed
  }

  /** From Android 15 on, after six hours in the background. Not stopping at once is a crash. */
  override fun onTimeout(startId: Int, fgsType: Int) {
    leaveRun("timeout")
    stopSelf()
  }

  override fun onDestroy() {
    leaveRun("interrupted")
    attempt("release the wake lock") { wakeLock.release() }
    attempt("remove the notification") { notifications.cancel(NOTIFICATION_ID) }
    super.onDestroy()
  }

  internal fun showStatus() {
    val run = servedRun ?: return
    attempt("update the wake lock") {
      // A question may wait all night, and needs no processor meanwhile.
      if (run.status == "waiting-user") wakeLock.release() else wakeLock.acquire()
    }
    attempt("show the status") { notifications.notify(NOTIFICATION_ID, notification(run)) }
  }

  private fun serve(run: BackgroundRun) {
    if (!attempt("enter the foreground") { startForeground(NOTIFICATION_ID, notification(run)) }) return
    servedRun = run
    run.service = this
    showStatus()
  }

  private fun leaveRun(reason: String) {
    servedRun?.service = null
    servedRun?.requestStop(reason)
    servedRun = null
  }

  private fun notification(run: BackgroundRun): Notification {
    val flags = PendingIntent.FLAG_IMMUTABLE or PendingIntent.FLAG_UPDATE_CURRENT
    val stop = PendingIntent.getService(this, 0, run.serviceIntent().setAction(ACTION_STOP), flags)
    val open = packageManager.getLaunchIntentForPackage(packageName)
    val status = when (run.status) {
      "waiting-user" -> "智能体在等待你的回答"
      "saving" -> "正在保存"
      else -> "智能体正在运行"
    }
    return quietNotificationBuilder()
      .setSmallIcon(android.R.drawable.ic_menu_edit)
      .setContentTitle(status)
      .setContentIntent(open?.let { PendingIntent.getActivity(this, 0, it, flags) })
      .addAction(Notification.Action.Builder(null, "停止", stop).build())
      .setShowWhen(false)
      .setOnlyAlertOnce(true)
      .build()
  }

  @Suppress("DEPRECATION") // Android 7 has no channels
  private fun quietNotificationBuilder(): Notification.Builder {
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.O) {
      return Notification.Builder(this).setPriority(Notification.PRIORITY_LOW)
    }
    val channel = NotificationChannel(CHANNEL_ID, "后台运行", NotificationManager.IMPORTANCE_LOW)
    channel.setShowBadge(false)
    notifications.createNotificationChannel(channel)
    return Notification.Builder(this, CHANNEL_ID)
  }
}
