// CSS 做不到的写在这里。画面只由 t（秒）决定：不用定时器、当前时间和随机数。
const minutes = document.getElementById("minutes");

window.omDraw = (t) => {
  // Goes from 0 at 4.2 s to 1 at 6.2 s; halfway, at 5.2 s, the number already shows 118.
  const progress = Math.min(1, Math.max(0, (t - 4.2) / 2));
  // 换掉那一镜以后，就没有这个数字了。
  if (minutes) minutes.textContent = Math.round(135 * (1 - (1 - progress) ** 3));
};
