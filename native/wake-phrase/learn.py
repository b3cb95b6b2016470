"""Trains the net that knows the phrase, and measures it with voices and speech that it hasn't met."""

from pathlib import Path

import numpy as np
import torch
from torch import nn

from examples import WINDOW

STEPS = 4000
OWN, OTHERS = 128, 256
#: How many features come in an hour.
HOUR = 45_000


class Net(nn.Sequential):
    def __init__(self):
        super().__init__(
            nn.Flatten(),
            *(nn.Linear(WINDOW * 96, 128), nn.LayerNorm(128), nn.ReLU(), nn.Dropout(0.3)),
            *(nn.Linear(128, 128), nn.LayerNorm(128), nn.ReLU(), nn.Dropout(0.3)),
            nn.Linear(128, 1),
        )


class Others:
    """All windows of speech without the phrase."""

    def __init__(self, streams: list[np.ndarray]):
        self.features = torch.from_numpy(np.concatenate(streams))
        ends = np.cumsum([len(stream) for stream in streams])
        starts = [np.arange(end - len(stream), end - WINDOW + 1) for end, stream in zip(ends, streams)]
        self.starts = torch.from_numpy(np.concatenate(starts))

    def windows(self, picked: torch.Tensor) -> torch.Tensor:
        return self.features[self.starts[picked][:, None] + torch.arange(WINDOW)].float()

    @torch.no_grad()
    def scores(self, net: Net, first: int = 0, apart: int = 1) -> torch.Tensor:
        net.eval()
        places = torch.arange(first, len(self.starts), apart)
        return torch.cat([net(self.windows(part))[:, 0] for part in places.split(4096)])

    def hardest(self, net: Net, first: int) -> torch.Tensor:
        """What sounds most like the phrase. Windows lie close together, so every third is enough."""
        return first + 3 * self.scores(net, first, 3).topk(6000).indices


def train(phrases: np.ndarray, others: Others, steps: int = STEPS) -> Net:
    torch.manual_seed(0)
    examples = torch.from_numpy(phrases)
    net = Net()
    way = torch.optim.AdamW(net.parameters(), lr=0.001)
    pace = torch.optim.lr_scheduler.OneCycleLR(way, 0.001, steps, pct_start=0.1)
    wanted = torch.cat([torch.ones(OWN), torch.zeros(OTHERS)])
    hard = None
    for step in range(steps):
        if step and step % (steps // 4) == 0:
            hard = others.hardest(net, step * 4 // steps - 1)
        net.train()
        own = examples[torch.randint(len(examples), (OWN,)), torch.randint(examples.shape[1], (OWN,))].float()
        picked = torch.randint(len(others.starts), (OTHERS,))
        if hard is not None:
            picked[: OTHERS // 3] = hard[torch.randint(len(hard), (OTHERS // 3,))]
        answers = net(torch.cat([own, others.windows(picked)]))[:, 0]
        loss = nn.functional.binary_cross_entropy_with_logits(answers, wanted)
        way.zero_grad()
        loss.backward()
        way.step()
        pace.step()
    return net.eval()


@torch.no_grad()
def heard(net: Net, phrases: np.ndarray) -> torch.Tensor:
    """The highest score of each example."""
    windows = torch.from_numpy(phrases).float()
    return net(windows.flatten(0, 1)).view(windows.shape[:2]).amax(1)


def alarms(scores: torch.Tensor, threshold: float) -> int:
    """How often the net would wake, at most once in two seconds."""
    count, until = 0, 0
    for place in torch.nonzero(scores >= threshold)[:, 0].tolist():
        if place >= until:
            count, until = count + 1, place + 25
    return count


def export(net: Net, threshold: float, path: Path) -> None:
    """The application wakes at 0.5, so the last layer is moved until that is the threshold."""
    net[-1].bias.data -= threshold
    whole = nn.Sequential(net, nn.Sigmoid()).eval()
    path.parent.mkdir(parents=True, exist_ok=True)
    torch.onnx.export(whole, torch.zeros(1, WINDOW, 96), str(path), input_names=['features'], output_names=['score'])
